import type { Blueprint } from "../../common/records/blueprint.js";
import { mainCheckoutOf } from "../agents/git/main-checkout.js";
import { realPathOf } from "../agents/git/refs.js";
import { isInside } from "../lib/paths-inside.js";
import type { LabContext } from "./context.js";

export interface BlueprintSummary
  extends Pick<Blueprint, "id" | "name" | "linkedDir" | "writeMode" | "updatedAt"> {
  boardCount: number;
  /** On all boards together. */
  nodeCount: number;
  pendingProposals: number;
}

/** How a blueprint's folder lies to another one: it is the same, holds it, or lies in it. */
export type FolderRelation = "self" | "ancestor" | "descendant";

export async function listAllBlueprints(ctx: LabContext): Promise<BlueprintSummary[]> {
  return (await (await ctx.getBlueprintStore()).list()).map(summaryOf);
}

/** The blueprints that have to do with a folder. */
export async function listBlueprints(
  ctx: LabContext,
  { dir }: { dir: string },
): Promise<(BlueprintSummary & { relation: FolderRelation })[]> {
  const blueprints = await (await ctx.getBlueprintStore()).list();
  // Most blueprints of a library belong to a few folders.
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
  // Agents work in worktrees, and blueprints are linked to the checkout that stays.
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
