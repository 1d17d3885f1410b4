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

/** For each project, the signature of the last copy of the team's board that was merged into the local board. */
const mergedCopies = new Map<string, string>();

/**
 * For each project, the copy of the team's board that is still being made because the team cloud is being switched off.
 */
const pendingCopies = new Map<string, Promise<unknown>>();

/** How long to wait for a copy from a slow cloud. */
const FRESH_COPY_MS = 5_000;

/**
 * Makes `bringBoardUpToDate` wait a few seconds for this copy of the team's board. Otherwise the user could change the
 * local board before the copy is merged into it.
 */
export function waitForCopy(slug: string, copy: Promise<unknown>): void {
  pendingCopies.set(slug, Promise.race([copy.catch(() => {}), wait(FRESH_COPY_MS, { unref: true })]));
}

/**
 * Updates the local board that a shared project uses while its team cloud is switched off, or while another
 * organization is signed in. Merges the team's board, as this machine last read it, with what was changed here since.
 * Otherwise the user would see the board from before the project was shared.
 */
export async function bringBoardUpToDate(slug: string, project: ProjectMeta): Promise<void> {
  await pendingCopies.get(slug);
  const copy = await signatureOf(getLastBoardPath(slug)).catch(() => null);
  if (copy === null || mergedCopies.get(slug) === copy) return;
  const last = await readLastBoardOf(slug, project.cloudBrain);
  // An empty copy may be a mistake, so ignore it.
  if (last && last.cards.length > 0) {
    const path = getProjectBoardPath(slug);
    await updateJsonFile<Board>(path, (stored) =>
      stored ? mergeTeamBoard(boardFrom(stored, path), last) : UNCHANGED,
    );
  }
  mergedCopies.set(slug, copy);
}

function mergeTeamBoard(here: Board, last: CloudBoard): Board {
  const rows = new Map(last.cards.map((row) => [row.id, row]));
  const cards = here.cards.map((card) => {
    const row = rows.get(card.id);
    // Also mark cards that are newer here than in the cloud, because earlier versions of Plenara didn't mark changed
    // cards.
    const isChangedHere = row && Date.parse(card.updatedAt) > Date.parse(cardFromRow(row).updatedAt);
    return isChangedHere ? { ...card, awaitsCloud: true } : card;
  });
  const isOwn = new Set(cards.flatMap(({ id, awaitsCloud }) => (awaitsCloud ? id : [])));
  const dependencies = here.dependencies.filter(({ from, to }) => isOwn.has(from) || isOwn.has(to));
  const merged = mergeBoards({ ...here, cards, dependencies }, last, { isCloudRight: true });
  const now = new Date();
  const isGone = ({ id, awaitsCloud, columnId }: Card) =>
    !awaitsCloud && !rows.has(id) && columnId !== TRASH_COLUMN;
  for (const card of merged.cards.filter(isGone)) {
    const { updatedAt } = card;
    putInTrash(card, now);
    // Keep the time of the last real change. Otherwise a card that was only missing in the copy would later count as
    // changed here, and be moved to the team's trash.
    card.updatedAt = updatedAt;
  }
  return merged;
}
