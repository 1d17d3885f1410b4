import { createHash, randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import type { Card } from "../../../common/records/board.js";
import { CARD_ID_LENGTH, generateUniqueCardId } from "../../../common/records/card-id.js";
import { isMissing } from "../../lib/file-error.js";
import { getProjectBoardPath, getProjectSessionsPath, getProjectsDir } from "../paths.js";
import { isMadeOf } from "./board-store.js";

/**
 * Returns an id for a new card. No board or session of this machine may have it, because it also names the card's
 * terminal, worktree and files, which all projects share.
 */
export async function drawCardId(draw = generateUniqueCardId): Promise<string> {
  const files = await filesWithCardIds();
  for (const taken = new Set<string>(); ; ) {
    const id = draw(taken);
    if (!(await anyHolds(files, id))) return id;
    taken.add(id);
  }
}

const IDS_PER_KEY = 10;

/**
 * Returns the ids that a card with this dedupe key can have. They are the same after a restart and on another machine.
 * So if the answer to a request was lost, the next attempt finds the card instead of creating another one.
 */
function idsForKey(dedupeKey: string): string[] {
  return Array.from({ length: IDS_PER_KEY }, (_, count) =>
    createHash("sha256").update(`${count} ${dedupeKey}`).digest("hex").slice(0, CARD_ID_LENGTH),
  );
}

/**
 * Returns a function that draws dedupe keys whose ids belong to no card and no other key. Otherwise new cards with the
 * same prompt could be mistaken for each other.
 */
export function dedupeKeyDrawer(
  cards: readonly Pick<Card, "id">[],
  dedupeKeys: readonly string[],
): () => string {
  const taken = new Set([...cards.map(({ id }) => id), ...dedupeKeys.flatMap(idsForKey)]);
  const draw = (): string => {
    const dedupeKey = randomUUID();
    const ids = idsForKey(dedupeKey);
    if (ids.some((id) => taken.has(id))) return draw();
    for (const id of ids) taken.add(id);
    return dedupeKey;
  };
  return draw;
}

/** Returns the card that an earlier attempt has created with the same dedupe key. */
export function findCreatedCard(
  cards: readonly Readonly<Card>[],
  input: Pick<Card, "title" | "prompt"> & Partial<Pick<Card, "columnId">>,
  dedupeKey: string,
): Readonly<Card> | undefined {
  const ids = idsForKey(dedupeKey);
  return cards.find((card) => ids.includes(card.id) && isMadeOf(card, input, dedupeKey));
}

/**
 * Returns a function that draws the dedupe key's ids one after another, and random ones after that. Without a key, all
 * ids are random.
 */
export function cardIdDrawer(dedupeKey: string | undefined): typeof generateUniqueCardId {
  const ids = dedupeKey === undefined ? [] : idsForKey(dedupeKey);
  return (taken) => ids.shift() ?? generateUniqueCardId(taken);
}

async function filesWithCardIds(): Promise<string[]> {
  try {
    const slugs = await readdir(getProjectsDir());
    return slugs.flatMap((slug) => [getProjectBoardPath(slug), getProjectSessionsPath(slug)]);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

async function anyHolds(files: readonly string[], id: string): Promise<boolean> {
  for (const file of files) if (await holds(file, `"${id}"`)) return true;
  return false;
}

/**
 * Searches the file's bytes, because parsing the boards of all projects would take far longer than creating the card.
 */
async function holds(path: string, quotedId: string): Promise<boolean> {
  // Ignore a file that can't be read. It belongs to another project and must not keep cards from being created here.
  const bytes = await readFile(path).catch(() => null);
  return bytes?.includes(quotedId) ?? false;
}
