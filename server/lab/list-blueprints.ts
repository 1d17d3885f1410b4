import type { Blueprint } from "../../common/records/blueprint.js";
import { mainCheckoutOf } from "../agents/git/main-checkout.js";
import { realPathOf } from "../agents/git/refs.js";
import { isInside } from "../lib/paths-inside.js";
import type { LabContext } from "./context.js";

export interface BlueprintSummary
  extends Pick<Blueprint, "id" | "name" | "linkedDir" | "writeMode" | "updatedAt"> {
  boardCount: number;
  /** The number of nodes on all boards together. */
  nodeCount: number;
  pendingProposals: number;
}

/** How a blueprint's folder relates to another folder: it is the same, contains it, or is inside it. */
export type FolderRelation = "self" | "ancestor" | "descendant";

export async function listAllBlueprints(ctx: LabContext): Promise<BlueprintSummary[]> {
  return (await (await ctx.getBlueprintStore()).list()).map(summaryOf);
}

/**
 * Returns the blueprints whose folder is `dir`, contains it or is inside it. If a worktree has none, returns those of
 * the main checkout.
 */
export async function listBlueprints(
  ctx: LabContext,
  { dir }: { dir: string },
): Promise<(BlueprintSummary & { relation: FolderRelation })[]> {
  const blueprints = await (await ctx.getBlueprintStore()).list();
  // Most blueprints share a few folders, so resolve each folder only once.
  const linked = [...new Set(blueprints.map(({ linkedDir }) => linkedDir))];
  const folders = new Map(
    await Promise.all(linked.map(async (path) => [path, await realPathOf(path)] as const)),
  );
  const relatedTo = (folder: string) =>
    blueprints.flatMap((blueprint) => {
      const relation = relationOf(folders.get(blueprint.linkedDir) ?? "", folder);
      return relation ? [{ ...summaryOf(blueprint), relation }] : [];
    });
  const folder = await realPathOf(dir);
  const related = relatedTo(folder);
  if (related.length > 0) return related;
  // In a worktree, look for the blueprints of the main checkout, because they are linked to that.
  const counterpart = await mainCheckoutOf(folder);
  return counterpart === null ? [] : relatedTo(counterpart);
}

function relationOf(linked: string, folder: string): FolderRelation | null {
  if (linked === folder) return "self";
  if (isInside(folder, linked)) return "ancestor";
  return isInside(linked, folder) ? "descendant" : null;
}

function summaryOf({ id, name, linkedDir, boards, proposals, writeMode, updatedAt }: Blueprint) {
  const all = Object.values(boards);
  return {
    id,
    name,
    linkedDir,
    writeMode,
    updatedAt,
    boardCount: all.length,
    nodeCount: all.reduce((count, { nodes }) => count + nodes.length, 0),
    pendingProposals: proposals.length,
  };
}
