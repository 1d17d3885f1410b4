import { isObject, type JsonObject } from "../../../../common/json.js";
import type { Board } from "../../../../common/records/board.js";
import { addressPart } from "../../../lib/plain-name.js";
import { boardFrom } from "../../../store/board/board-file.js";
import { columnFromRow, dependencyFromRow } from "../../../store/board/cloud-rows.js";
import { type CloudBoard, readLastBoard, saveLastBoard } from "../../../store/board/last-board.js";
import { mergeBoards } from "../../../store/board/merge-boards.js";
import { aList, anObject } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { nullIfMissing, unreadableAnswer } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { updateJsonFile } from "../../../store/json-file.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../../context.js";
import { DESCRIBE_STATUS } from "./read-from-cloud.js";

const CARDS_AT_ONCE = 8;

type CardRow = CloudBoard["cards"][number];

/**
 * Copies the cloud's board of a project to the local `board.json`, which the project uses whenever it isn't synced. If
 * the cloud has lost the project, uses the board as it was last read. Returns the number of cards. Throws if any part
 * of the board can't be read.
 */
export async function backupCloudBoard(
  { registry }: Pick<ServerContext, "registry">,
  cloud: CloudAccess,
  slug: string,
): Promise<number> {
  const project = await registry.get(slug);
  const last = project?.cloudSynced ? await readLastBoard(slug, cloud.workersUrl) : null;
  const current = await readCloudBoard(cloud, slug);
  if (current && last) await assertWhole(cloud, slug, current, last);
  const board = current ?? last;
  if (!board || (!project && board.cards.length === 0)) return 0;
  const path = getProjectBoardPath(slug);
  // Create the project's folder if the project was never on this machine.
  const options = { createFolder: project === null };
  // If both boards differ, the cloud's version wins, unless the project isn't synced. Its local board may then be newer
  // than what an earlier attempt has left in the cloud.
  const isCloudRight = !project || project.cloudSynced === true;
  await updateJsonFile<Board>(
    path,
    (stored) => mergeBoards(boardFrom(stored, path), board, { isCloudRight }),
    options,
  );
  // When the project is synced again, this copy shows what each side has changed.
  if (current?.cards.length && isCloudRight) await saveLastBoard(slug, cloud.workersUrl, current);
  return board.cards.length;
}

/**
 * Throws if the cloud's list lacks cards that still exist, because this backup may soon be the only copy of the board.
 */
async function assertWhole(
  cloud: CloudAccess,
  slug: string,
  { cards }: CloudBoard,
  last: CloudBoard,
): Promise<void> {
  const listed = new Set(cards.map(({ id }) => id));
  const address = `/api/projects/${addressPart(slug)}/cards`;
  const missing = last.cards.filter(({ id }) => !listed.has(id));
  await mapInParallel(missing, CARDS_AT_ONCE, async ({ id }) => {
    const card = await nullIfMissing(
      askCloud(cloud, `${address}/${addressPart(id)}`, anObject(), { explain: DESCRIBE_STATUS }),
    );
    if (card) throw new Error("its list of cards lacks some that are there");
  });
}

/** Null if the cloud has no such project. Cards in `known` are only read completely if they have changed. */
export async function readCloudBoard(
  cloud: CloudAccess,
  slug: string,
  known: readonly CardRow[] = [],
): Promise<CloudBoard | null> {
  const address = `/api/projects/${addressPart(slug)}`;
  const list = (what: string) => askCloud(cloud, `${address}/${what}`, aList(), { explain: DESCRIBE_STATUS });
  const listed = await nullIfMissing(list("cards"));
  if (!listed) return null;
  const rows = listed.map(asCardRow);
  const columns = (await list("columns")).map(columnFromRow);
  const dependencies = (await list("dependencies")).map(dependencyFromRow);
  const before = new Map(known.map((row) => [row.id, row]));
  const cards = await mapInParallel(rows, CARDS_AT_ONCE, async (row): Promise<CardRow> => {
    const same = before.get(row.id);
    const isSame = row.updated_at !== undefined && same?.updated_at === row.updated_at;
    return isSame ? { ...same, ...row } : withNotes(cloud, address, row);
  });
  return { columns, dependencies, cards };
}

/** Adds a card's notes if the list has left them out, because they can be long. */
async function withNotes(cloud: CloudAccess, address: string, row: CardRow): Promise<CardRow> {
  if (row.notes !== undefined) return row;
  const request = { explain: DESCRIBE_STATUS };
  const card = await nullIfMissing(
    askCloud(cloud, `${address}/cards/${addressPart(row.id)}`, anObject(), request),
  );
  // If the card was deleted after the list was read, keep it as it was listed. That does no harm here.
  return card ? { ...row, ...asCardRow(card) } : row;
}

function asCardRow(row: unknown): CardRow {
  const fields: JsonObject = isObject(row) ? row : {};
  const { id } = fields;
  if (typeof id !== "string" && typeof id !== "number") throw unreadableAnswer();
  return { ...fields, id: String(id) };
}
