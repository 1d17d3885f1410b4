import type { Card } from "../../../common/records/board.js";
import type { StoreContext } from "../../store/context.js";
import { readJsonFile } from "../../store/json-file.js";
import { getProjectBoardPath } from "../../store/paths.js";

/**
 * Returns the cards of all projects, for callers that delete what no card uses. If a project has joined the team cloud,
 * also includes the cards in its old local file, because their sessions may still be running.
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
