import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { type BoardCounts, countBoard } from "../../board/count-board.js";
import type { ServerContext } from "../../context.js";
import { boardCards } from "./board-cards.js";
import { fetchCardSummary } from "./card-summary.js";

type Context = Pick<ServerContext, "registry" | "getBoardManager" | "getCloudConfig">;

/** What there is to do in each project, by its id. A board that can't be had counts as empty. */
export async function boardStats(ctx: Context): Promise<Record<string, BoardCounts>> {
  const projects = await ctx.registry.listWithSlugs();
  const inCloud = await countCloudBoards(ctx, projects);
  const counts = projects.map(
    async (project): Promise<[string, BoardCounts]> => [
      project.id,
      inCloud?.get(project.slug) ?? (await countCards(ctx, project)),
    ],
  );
  return Object.fromEntries(await Promise.all(counts));
}

/** One question for all boards in the team cloud; null when each has to be asked by itself. */
async function countCloudBoards(
  { getCloudConfig }: Context,
  projects: readonly ProjectWithSlug[],
): Promise<Map<string, BoardCounts> | null> {
  const cloud = getCloudConfig();
  const bound = cloud ? projects.filter((project) => isBoundToBrain(project, cloud.workersUrl)) : [];
  if (!cloud || bound.length === 0) return null;
  const summary = await fetchCardSummary(cloud).catch(() => new Map<string, BoardCounts>());
  if (summary === "unsupported") return null;
  return new Map(bound.map(({ slug }) => [slug, summary.get(slug) ?? countBoard([])]));
}

async function countCards({ getBoardManager }: Context, { slug }: ProjectWithSlug): Promise<BoardCounts> {
  try {
    return countBoard(await boardCards(await getBoardManager(slug)));
  } catch {
    return countBoard([]);
  }
}
