import { TtlCache } from "../../../lib/ttl-cache.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { type BoardCounts, countBoard } from "../../board/count-board.js";
import type { ServerContext } from "../../context.js";
import { boardCards } from "./board-cards.js";
import { fetchCardSummary } from "./card-summary.js";

type Context = Pick<ServerContext, "registry" | "getBoardManager" | "getCloudConfig">;

/** Only for boards that can't be had: each question looks anew. */
const lastCounts = new TtlCache<BoardCounts>(0);

export function forgetBoardStats(): void {
  lastCounts.clear();
}

/** What there is to do in each project, by its id. A board that can't be had counts as it last did. */
export async function boardStats(ctx: Context): Promise<Record<string, BoardCounts>> {
  const projects = await ctx.registry.listWithSlugs();
  const inCloud = await countCloudBoards(ctx, projects);
  const count = async (project: ProjectWithSlug) =>
    inCloud?.(project) ?? countBoard(await boardCards(await ctx.getBoardManager(project.slug)));
  const counts = projects.map(async (project): Promise<[string, BoardCounts]> => {
    const read = lastCounts.get(project.id, () => count(project));
    return [project.id, await read.catch(() => countBoard([]))];
  });
  return Object.fromEntries(await Promise.all(counts));
}

/**
 * One question for all boards in the team cloud; null when each has to be asked by itself. The function fails for one
 * that the cloud did not tell of, and knows nothing of the others.
 */
async function countCloudBoards(
  { getCloudConfig }: Context,
  projects: readonly ProjectWithSlug[],
): Promise<((project: ProjectWithSlug) => BoardCounts | null) | null> {
  const cloud = getCloudConfig();
  const isBound = (project: ProjectWithSlug) => !!cloud && isBoundToBrain(project, cloud.workersUrl);
  if (!cloud || !projects.some(isBound)) return null;
  const summary = await fetchCardSummary(cloud).catch((error: unknown) => ({ error }));
  if (summary === "unsupported") return null;
  return (project) => {
    if (!isBound(project)) return null;
    if ("error" in summary) throw summary.error;
    return summary.get(project.slug) ?? countBoard([]);
  };
}
