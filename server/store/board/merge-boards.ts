import type { JsonObject } from "../../../common/json.js";
import type { Board, Card, Column, Dependency } from "../../../common/records/board.js";
import { defaultColumns } from "../../../common/records/columns.js";
import { asStored } from "../state-cache.js";
import { cardFromRow } from "./cloud-rows.js";
import type { CloudBoard } from "./last-board.js";
import { mergeColumns } from "./merge-columns.js";

/**
 * Merges this machine's board with the cloud's. Keeps what only one of them has. Where they differ, this machine's
 * version wins. With `isCloudRight`, the cloud's wins, except for cards with changes that still have to be sent there.
 */
export function mergeBoards(
  here: Board,
  cloud: CloudBoard,
  { isCloudRight }: { isCloudRight: boolean },
): Board {
  const rows = new Map(cloud.cards.map((row) => [row.id, row]));
  const own = here.cards.map((card) => {
    const row = rows.get(card.id);
    rows.delete(card.id);
    // Keep a card that was changed here without the cloud, because the change still has to be sent there.
    return row && isCloudRight && !card.awaitsCloud ? cardFromCloud(row, card) : card;
  });
  const columns = isCloudRight
    ? mergeColumns(cloud.columns.map(withCloudTitle(here.columns)), here.columns)
    : mergeColumns(here.columns, cloud.columns);
  return {
    ...here,
    columns: columns.length > 0 ? columns : defaultColumns(),
    dependencies: [...here.dependencies, ...cloud.dependencies.filter(isMissingIn(here.dependencies))],
    cards: [...own, ...[...rows.values()].map((row) => cardFromCloud(row))],
  };
}

/** Keeps the local column with the cloud's title, because only titles and positions change in the cloud. */
function withCloudTitle(own: readonly Column[]): (column: Column) => Column {
  return (column) => {
    const known = own.find(({ id }) => id === column.id);
    return known ? { ...known, title: column.title } : column;
  };
}

function isMissingIn(known: readonly Dependency[]): (pair: Dependency) => boolean {
  return ({ from, to }) => !known.some((pair) => pair.from === from && pair.to === to);
}

/**
 * The fields whose name in the cloud's table isn't just the field's name in snake case. Needed because some rows have
 * the names of a card's fields instead of the table's.
 */
const ROW_NAMES: Record<string, string> = { dangerouslySkipPermissions: "yolo", assignee: "assigned_user" };

const rowName = (field: string) =>
  ROW_NAMES[field] ?? field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

function cardFromCloud(row: JsonObject & { id: string }, own?: Card): Card {
  const renamed = Object.entries(row).map(([name, value]) => [rowName(name), value]);
  const given: JsonObject = { ...Object.fromEntries(renamed), ...row };
  const card = cardFromRow(given);
  const now = new Date().toISOString();
  const isUntold = (field: string) => {
    const value = given[rowName(field)];
    return value === undefined || (value !== null && card[field] === undefined);
  };
  const kept = Object.fromEntries(Object.entries(own ?? {}).filter(([field]) => isUntold(field)));
  return asStored({
    ...card,
    updatedAt: card.updatedAt || now,
    ...kept,
    createdAt: earliest(own?.createdAt, card.createdAt) ?? now,
  });
}

/**
 * Returns the earlier of a card's creation dates, because the cloud's may only say when the card was sent there.
 * Undefined if there is none.
 */
function earliest(...dates: (string | undefined)[]): string | undefined {
  const known = dates.filter((date) => date !== undefined && !Number.isNaN(Date.parse(date)));
  return known.sort((a = "", b = "") => Date.parse(a) - Date.parse(b))[0];
}
