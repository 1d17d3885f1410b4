import type { Card } from "../../../common/records/board.js";
import { digestOf } from "../../lib/digest.js";
import { dedupeKeyDrawer } from "../../store/board/draw-card-id.js";
import { updateJsonFile } from "../../store/json-file.js";
import { getAgentWishesPath } from "../../store/paths.js";

interface Asked {
  title: string;
  prompt: string;
}

/** Dedupe keys of cards that may or may not have been created, by session and text. */
type DedupeKeys = Record<string, string>;

/**
 * The keys of the requests in progress. If a second request asks for the same cards at that moment, it wants additional
 * cards and gets other keys.
 */
const inUse = new Set<string>();

/**
 * Returns a random dedupe key for each card that a session requests. It is stored until the card exists, because the
 * team cloud's answer or the server itself may be lost in between, and the session then repeats its request.
 * Afterwards, the same text creates a new card.
 */
export async function takeDedupeKeys(
  slug: string,
  session: string,
  cards: readonly Asked[],
  there: readonly Pick<Card, "id">[],
): Promise<string[]> {
  let taken: string[] = [];
  await updateJsonFile<DedupeKeys>(getAgentWishesPath(), (known) => {
    // This function may run twice. Then release the keys of the first run.
    for (const wish of taken) inUse.delete(wish);
    const wishes = { ...known };
    const draw = dedupeKeyDrawer(there, Object.values(wishes));
    taken = cards.map(({ title, prompt }) => {
      const text = JSON.stringify([slug, session, title, prompt]);
      const wish = takeUnusedKey(wishes, digestOf(text), draw);
      inUse.add(wish);
      return wish;
    });
    return wishes;
  });
  return taken;
}

function takeUnusedKey(wishes: DedupeKeys, name: string, draw: () => string): string {
  for (let count = 1; ; count++) {
    const key = `${name} ${count}`;
    const wish = wishes[key] ?? draw();
    wishes[key] = wish;
    if (!inUse.has(wish)) return wish;
  }
}

/** Ends a request. Forgets the keys of the created cards, and keeps the others for the next attempt. */
export async function releaseDedupeKeys(taken: readonly string[], made: readonly string[]): Promise<void> {
  for (const wish of taken) inUse.delete(wish);
  if (made.length === 0) return;
  await updateJsonFile<DedupeKeys>(getAgentWishesPath(), (known) =>
    Object.fromEntries(Object.entries(known ?? {}).filter(([, wish]) => !made.includes(wish))),
  );
}
