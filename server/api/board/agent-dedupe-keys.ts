import type { Card } from "../../../common/records/board.js";
import { digestOf } from "../../lib/digest.js";
import { dedupeKeyDrawer } from "../../store/board/draw-card-id.js";
import { updateJsonFile } from "../../store/json-file.js";
import { getAgentDedupeKeysPath } from "../../store/paths.js";

interface Asked {
  title: string;
  prompt: string;
}

/** Dedupe keys of cards that may or may not have been created, by session and text. */
type DedupeKeys = Record<string, string>;

/**
 * The keys of the requests in progress. A second request for the same cards during that time gets other keys, because
 * it wants additional cards.
 */
const inUse = new Set<string>();

/**
 * Returns a dedupe key for each card that a session requests. If the team cloud's answer or the server itself gets
 * lost, the session repeats its request. It then gets the same keys, so that no card is created twice. Once a card
 * exists, its key is forgotten, and the same text creates a new card.
 */
export async function takeDedupeKeys(
  slug: string,
  session: string,
  cards: readonly Asked[],
  there: readonly Pick<Card, "id">[],
): Promise<string[]> {
  let taken: string[] = [];
  await updateJsonFile<DedupeKeys>(getAgentDedupeKeysPath(), (known) => {
    // This function may run twice. Then release the keys of the first run.
    for (const dedupeKey of taken) inUse.delete(dedupeKey);
    const dedupeKeys = { ...known };
    const draw = dedupeKeyDrawer(there, Object.values(dedupeKeys));
    taken = cards.map(({ title, prompt }) => {
      const text = JSON.stringify([slug, session, title, prompt]);
      const dedupeKey = takeUnusedKey(dedupeKeys, digestOf(text), draw);
      inUse.add(dedupeKey);
      return dedupeKey;
    });
    return dedupeKeys;
  });
  return taken;
}

function takeUnusedKey(dedupeKeys: DedupeKeys, name: string, draw: () => string): string {
  for (let count = 1; ; count++) {
    const key = `${name} ${count}`;
    const dedupeKey = dedupeKeys[key] ?? draw();
    dedupeKeys[key] = dedupeKey;
    if (!inUse.has(dedupeKey)) return dedupeKey;
  }
}

/** Ends a request. Forgets the keys of the created cards, and keeps the others for the next attempt. */
export async function releaseDedupeKeys(taken: readonly string[], made: readonly string[]): Promise<void> {
  for (const dedupeKey of taken) inUse.delete(dedupeKey);
  if (made.length === 0) return;
  await updateJsonFile<DedupeKeys>(getAgentDedupeKeysPath(), (known) =>
    Object.fromEntries(Object.entries(known ?? {}).filter(([, dedupeKey]) => !made.includes(dedupeKey))),
  );
}
