import type { Card } from "../../../common/records/board.js";
import { digestOf } from "../../lib/digest.js";
import { wishDrawer } from "../../store/board/draw-card-id.js";
import { updateJsonFile } from "../../store/json-file.js";
import { getAgentWishesPath } from "../../store/paths.js";

interface Asked {
  title: string;
  prompt: string;
}

/** What a card is known by while nobody knows whether it was made, by session and text. */
type Wishes = Record<string, string>;

/** Of the calls that are under way: one that asks for the same at that moment wants cards of its own. */
const inUse = new Set<string>();

/**
 * Gives each card that a session asks for a wish, drawn by chance and kept until the card is there: the answer of the
 * team cloud, or the server itself, can be lost in between, and the session asks once more. The same text is a new card
 * as soon as the first one was made.
 */
export async function takeWishes(
  slug: string,
  session: string,
  cards: readonly Asked[],
  there: readonly Pick<Card, "id">[],
): Promise<string[]> {
  let taken: string[] = [];
  await updateJsonFile<Wishes>(getAgentWishesPath(), (known) => {
    // This may run once more.
    for (const wish of taken) inUse.delete(wish);
    const wishes = { ...known };
    const draw = wishDrawer(there, Object.values(wishes));
    taken = cards.map(({ title, prompt }) => {
      const text = JSON.stringify([slug, session, title, prompt]);
      const wish = takeFree(wishes, digestOf(text), draw);
      inUse.add(wish);
      return wish;
    });
    return wishes;
  });
  return taken;
}

function takeFree(wishes: Wishes, name: string, draw: () => string): string {
  for (let count = 1; ; count++) {
    const key = `${name} ${count}`;
    const wish = wishes[key] ?? draw();
    wishes[key] = wish;
    if (!inUse.has(wish)) return wish;
  }
}

/** The call is over. What came true is forgotten, and the rest waits for the next try. */
export async function endWishes(taken: readonly string[], made: readonly string[]): Promise<void> {
  for (const wish of taken) inUse.delete(wish);
  if (made.length === 0) return;
  await updateJsonFile<Wishes>(getAgentWishesPath(), (known) =>
    Object.fromEntries(Object.entries(known ?? {}).filter(([, wish]) => !made.includes(wish))),
  );
}
