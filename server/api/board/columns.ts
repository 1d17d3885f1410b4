/*
 * Answers requests about a project's columns and about which card waits for which. Apart from
 * removing a column, which is left to a module of the agents, the functions look up the board by
 * its slug and hand the arguments on. The reads and `addColumn` return what the board answers. The
 * other changes wait for the work to finish and then return `OK`, so a failure reaches the caller
 * as a rejection.
 */
import { assertNotFocusManaged } from "../../agents/cards/focus-check.js";
import * as doors from "../../agents/cards/remove-column.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import { OK } from "./ok.js";

interface Project {
  slug: string;
}

export async function getColumns(ctx: ServerContext, { slug }: Project) {
  return (await ctx.getBoardManager(slug)).getColumns();
}

export async function addColumn(
  ctx: ServerContext,
  { slug, title, position }: Project & { title: string; position: number },
) {
  return (await ctx.getBoardManager(slug)).addColumn(title, position);
}

export async function removeColumn(ctx: ServerContext, { slug, columnId }: Project & { columnId: string }) {
  await doors.removeColumn(ctx, { slug, columnId });
  return OK;
}

export async function renameColumn(
  ctx: ServerContext,
  { slug, columnId, newTitle }: Project & { columnId: string; newTitle: string },
) {
  await (await ctx.getBoardManager(slug)).renameColumn(columnId, newTitle);
  return OK;
}

export async function reorderColumns(
  ctx: ServerContext,
  { slug, columnIds }: Project & { columnIds: string[] },
) {
  await (await ctx.getBoardManager(slug)).reorderColumns(columnIds);
  return OK;
}

/** The card `toCardId` waits for `fromCardId`. */
type Pair = Project & { fromCardId: string; toCardId: string };

export async function getDependencies(ctx: ServerContext, { slug }: Project) {
  return (await ctx.getBoardManager(slug)).getDependencies();
}

export async function addDependency(ctx: ServerContext, { slug, fromCardId, toCardId }: Pair) {
  // Check both ends, because the dependency concerns the waiting card as well as the one it waits
  // for. This comes before the board is touched, so a refusal leaves the dependencies as they
  // were.
  await assertNotFocusManaged(ctx, [fromCardId, toCardId]);
  const board = await ctx.getBoardManager(slug);
  // A colleague may have deleted the first card. The other one would then wait forever.
  if (!(await board.getCard(fromCardId))) {
    throw new RpcError("NOT_FOUND", "The card to wait for is not on the board any more.");
  }
  await board.addDependency(fromCardId, toCardId);
  return OK;
}

export async function removeDependency(ctx: ServerContext, { slug, fromCardId, toCardId }: Pair) {
  await assertNotFocusManaged(ctx, [fromCardId, toCardId]);
  await (await ctx.getBoardManager(slug)).removeDependency(fromCardId, toCardId);
  return OK;
}
