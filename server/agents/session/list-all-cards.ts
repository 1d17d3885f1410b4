import type { Card } from "../../../common/records/board.js";
import type { StoreContext } from "../../store/context.js";
import { readJsonFile } from "../../store/json-file.js";
import { getProjectBoardPath } from "../../store/paths.js";

/**
 * The cards of all projects, for whoever wants to delete what no card uses. Also those that a project which joined
 * the team cloud left in its local file: their sessions may still run.
 */
export async function listAllCards(
  ctx: Pick<StoreContext, "registry" | "getBoardManager">,
): Promise<Readonly<Card>[]> {
  const projects = await ctx.registry.listWithSlugs();
  const cards = await Promise.all(
    projects.map(async ({ slug }) => {
      const board = await ctx.getBoardManager(slug);
      return [...(await board.getCards()), ...(await storedCards(slug))];
    }),
  );
  return cards.flat();
}

export async function storedCards(slug: string): Promise<Card[]> {
  const board = await readJsonFile<{ cards?: unknown }>(getProjectBoardPath(slug));
  const cards: (Card | null)[] = Array.isArray(board?.cards) ? board.cards : [];
  return cards.filter((card): card is Card => typeof card?.id === "string");
}
