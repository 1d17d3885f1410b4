import { linkedCard } from "../../../common/cowork/linked-card.js";
import { searchArchivedProjects } from "../../../common/cowork/search.js";
import type { ArchivedProjectRow, CoworkerItem } from "../../../common/records/cowork.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

/** Renames an item and its card. If the board can't be reached, the card keeps its old title. */
export async function renameItem(
  ctx: CoworkContext,
  { id, title }: { id: string; title: string },
): Promise<Readonly<CoworkerItem>> {
  const items = await ctx.getCoworkerStore();
  const item = await items.get(id);
  if (!item) throw new RpcError("NOT_FOUND", "Item not found");
  const card = linkedCard(item.links);
  if (card) {
    try {
      await (await ctx.getBoardManager(card.slug)).updateCard(card.cardId, { title });
    } catch (error) {
      logWarning("coworker.renameItem", `could not rename card ${card.cardId}: ${errorMessage(error)}`);
    }
  }
  return items.update(id, { title });
}

export async function assignItem(
  ctx: CoworkContext,
  { id, projectId }: { id: string; projectId: string | null },
): Promise<Readonly<CoworkerItem>> {
  const project = projectId ? await (await ctx.getCoworkerProjectStore()).get(projectId) : null;
  if (projectId && (!project || project.archived)) throw new RpcError("BAD_REQUEST", "Project not found");
  return (await ctx.getCoworkerStore()).update(id, { projectId: projectId || undefined });
}

/** Archives a project. Depending on `items`, also archives its items or moves them to the main list. */
export async function removeProject(
  ctx: CoworkContext,
  { id, items }: { id: string; items: "move-to-main" | "archive" },
): Promise<{ ok: true }> {
  const projects = await ctx.getCoworkerProjectStore();
  if (!(await projects.get(id))) throw new Error(`Project not found: ${id}`);
  await (await ctx.getCoworkerStore()).leaveProject(id, items);
  await projects.update(id, { archived: true });
  return { ok: true };
}

export async function restoreProject(
  ctx: CoworkContext,
  { id }: { id: string },
): Promise<{ ok: true; restoredItems: number }> {
  await (await ctx.getCoworkerProjectStore()).update(id, { archived: false });
  return { ok: true, restoredItems: await (await ctx.getCoworkerStore()).restoreProject(id) };
}

export async function listArchivedProjects(ctx: CoworkContext, query = ""): Promise<ArchivedProjectRow[]> {
  const [projects, items] = await Promise.all([ctx.getCoworkerProjectStore(), ctx.getCoworkerStore()]);
  const archived = (await items.list({ includeArchived: true })).filter((item) => item.archived);
  return searchArchivedProjects(await projects.list(), archived, query);
}
