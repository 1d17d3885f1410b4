import type { Board, Card } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { signatureOf } from "../../lib/atomic-write.js";
import { wait } from "../../lib/wait.js";
import { UNCHANGED, updateJsonFile } from "../json-file.js";
import { getLastBoardPath, getProjectBoardPath } from "../paths.js";
import { putInTrash } from "./board-edits.js";
import { boardFrom } from "./board-file.js";
import { cardFromRow } from "./cloud-rows.js";
import { type CloudBoard, readLastBoardOf } from "./last-board.js";
import { mergeBoards } from "./merge-boards.js";

/** The copies that are in their boards already, by their projects. */
const laid = new Map<string, string>();

/** Copies that are being made as a cloud is switched off, by their projects. */
const coming = new Map<string, Promise<unknown>>();

/** What a silent cloud holds up is not waited for. */
const FRESH_COPY_MS = 5_000;

/** A board that was changed before its copy is here would get the copy on top of that. */
export function waitForCopy(slug: string, copy: Promise<unknown>): void {
  coming.set(slug, Promise.race([copy.catch(() => {}), wait(FRESH_COPY_MS, { unref: true })]));
}

/**
 * The board of a shared project that is used here while its team cloud is switched off, or another organization is
 * signed in: the team's as this machine last read it, with what was changed here since. Without this it would be the one
 * from before the project was shared.
 */
export async function bringBoardUpToDate(slug: string, project: ProjectMeta): Promise<void> {
  await coming.get(slug);
  const copy = await signatureOf(getLastBoardPath(slug)).catch(() => null);
  if (copy === null || laid.get(slug) === copy) return;
  const last = await readLastBoardOf(slug, project.cloudBrain);
  // One that was read empty says nothing.
  if (last && last.cards.length > 0) {
    const path = getProjectBoardPath(slug);
    await updateJsonFile<Board>(path, (stored) =>
      stored ? withTeams(boardFrom(stored, path), last) : UNCHANGED,
    );
  }
  laid.set(slug, copy);
}

function withTeams(here: Board, last: CloudBoard): Board {
  const rows = new Map(last.cards.map((row) => [row.id, row]));
  const cards = here.cards.map((card) => {
    const row = rows.get(card.id);
    // Earlier versions did not mark what was changed here.
    const isChangedHere = row && Date.parse(card.updatedAt) > Date.parse(cardFromRow(row).updatedAt);
    return isChangedHere ? { ...card, awaitsCloud: true } : card;
  });
  const isOwn = new Set(cards.flatMap(({ id, awaitsCloud }) => (awaitsCloud ? id : [])));
  const dependencies = here.dependencies.filter(({ from, to }) => isOwn.has(from) || isOwn.has(to));
  const merged = mergeBoards({ ...here, cards, dependencies }, last, { isCloudRight: true });
  const now = new Date();
  const isGone = ({ id, awaitsCloud, columnId }: Card) =>
    !awaitsCloud && !rows.has(id) && columnId !== TRASH_COLUMN;
  for (const card of merged.cards.filter(isGone)) putInTrash(card, now);
  return merged;
}
