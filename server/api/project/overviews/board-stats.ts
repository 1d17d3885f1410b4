import { TtlCache } from "../../../lib/ttl-cache.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { type BoardCounts, countBoard } from "../../board/count-board.js";
import type { ServerContext } from "../../context.js";
import { boardCards } from "./board-cards.js";
import { fetchCardSummary } from "./card-summary.js";

type Context = Pick<ServerContext, "registry" | "getBoardManager" | "getCloudConfig">;

/**
 * The last known counts of each project. Each request reads the board again, so these counts are only used if that
 * fails.
 */
const lastCounts = new TtlCache<BoardCounts>(0);

export function forgetBoardStats(): void {
  lastCounts.clear();
}

/**
 * Returns the numbers of cards in each project, by the project's id. If a board can't be read, returns its last known
 * numbers, or zeros if there are none.
 */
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
 * Counts all boards in the team cloud with one request. Returns a function that looks up a project's counts. It throws
 * if the request failed, and returns null for a board that isn't in this cloud. If each board must be read separately,
 * returns null instead of the function.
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
