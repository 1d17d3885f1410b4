import { createHash, randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import type { Card } from "../../../common/records/board.js";
import { CARD_ID_LENGTH, generateUniqueCardId } from "../../../common/records/card-id.js";
import { isMissing } from "../../lib/file-error.js";
import { getProjectBoardPath, getProjectSessionsPath, getProjectsDir } from "../paths.js";
import { isMadeOf } from "./board-store.js";

/**
 * A card's id also names its terminal, worktree and files, which all projects of a machine share. So it has
 * to be new to each of their boards and sessions.
 */
export async function drawCardId(draw = generateUniqueCardId): Promise<string> {
  const files = await filesWithCardIds();
  for (const taken = new Set<string>(); ; ) {
    const id = draw(taken);
    if (!(await anyHolds(files, id))) return id;
    taken.add(id);
  }
}

const WISHED_IDS = 10;

/**
 * The ids that a card for this wish can have: the same ones after a restart, and on another machine. So a card whose
 * answer was lost is found again, and not made twice.
 */
function idsOfWish(wish: string): string[] {
  return Array.from({ length: WISHED_IDS }, (_, count) =>
    createHash("sha256").update(`${count} ${wish}`).digest("hex").slice(0, CARD_ID_LENGTH),
  );
}

/** Draws wishes whose ids nobody has yet: many cards of one prompt would else take one another for made. */
export function wishDrawer(cards: readonly Pick<Card, "id">[], wishes: readonly string[]): () => string {
  const taken = new Set([...cards.map(({ id }) => id), ...wishes.flatMap(idsOfWish)]);
  const draw = (): string => {
    const wish = randomUUID();
    const ids = idsOfWish(wish);
    if (ids.some((id) => taken.has(id))) return draw();
    for (const id of ids) taken.add(id);
    return wish;
  };
  return draw;
}

/** The card that an earlier try has made for the same wish. */
export function findMade(
  cards: readonly Readonly<Card>[],
  input: Pick<Card, "title" | "prompt"> & Partial<Pick<Card, "columnId">>,
  wish: string,
): Readonly<Card> | undefined {
  const ids = idsOfWish(wish);
  return cards.find((card) => ids.includes(card.id) && isMadeOf(card, input, wish));
}

/** Gives them in their order, and any others only when all are taken. */
export function drawerFor(wish: string | undefined): typeof generateUniqueCardId {
  const ids = wish === undefined ? [] : idsOfWish(wish);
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

/** Looks at the bytes: parsing the boards of all projects would take far longer than making the card. */
async function holds(path: string, quotedId: string): Promise<boolean> {
  // A file that can't be read belongs to another project, and must not keep cards from being made here.
  const bytes = await readFile(path).catch(() => null);
  return bytes?.includes(quotedId) ?? false;
}
