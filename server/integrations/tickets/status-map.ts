import { isObject, ownValue } from "../../../common/json.js";
import { IN_PROGRESS_COLUMN, isInProgress } from "../../../common/records/columns.js";
import { projectKeyOf } from "../../../common/tickets.js";

/** The status that a ticket gets when its card moves. Null leaves the ticket as it is. */
export interface TicketStatusMap {
  /** By column id. */
  columns: Record<string, string | null>;
  /** For a card that is in the backlog when it is linked to a ticket. */
  newCard?: string | null;
  /** While the card's session is paused. */
  paused?: string | null;
}

/**
 * Used for every project without a map of its own. `newCard` and `paused` also apply to maps that lack these fields.
 */
export const DEFAULT_STATUS_MAP = {
  columns: {
    backlog: "Planned",
    "in-progress": "In Progress",
    review: "Under Review",
    done: "Done",
    trash: null,
  },
  newCard: "To Do",
  paused: "Planned",
} satisfies TicketStatusMap;

export const COLUMN_ID_PATTERN = /^[A-Za-z0-9_-]{1,100}$/;
export const MAX_STATUS_CHARACTERS = 255;

/** Parses a map from the team cloud. Null if any of its columns is invalid. */
export function parseStatusMap(value: unknown): TicketStatusMap | null {
  if (!isObject(value) || !isObject(value.columns)) return null;
  const columns: [string, string | null][] = [];
  for (const [id, given] of Object.entries(value.columns)) {
    const status = statusOf(given);
    if (!COLUMN_ID_PATTERN.test(id) || status === undefined) return null;
    columns.push([id, status]);
  }
  const newCard = statusOf(value.newCard);
  const paused = statusOf(value.paused);
  return {
    columns: Object.fromEntries(columns),
    ...(newCard !== undefined && { newCard }),
    ...(paused !== undefined && { paused }),
  };
}

/** Undefined if it isn't a valid status. */
function statusOf(value: unknown): string | null | undefined {
  if (value === null) return null;
  const name = typeof value === "string" ? value.trim() : "";
  return name && name.length <= MAX_STATUS_CHARACTERS ? name : undefined;
}

/**
 * Returns the status for a column. If the project has its own map, columns that it doesn't name get null, not the
 * default.
 */
export function statusForColumn(map: TicketStatusMap | null, columnId: string): string | null {
  if (map) return ownValue(map.columns, columnId) ?? null;
  const columns: Record<string, string | null> = DEFAULT_STATUS_MAP.columns;
  return ownValue(columns, isInProgress(columnId) ? IN_PROGRESS_COLUMN : columnId) ?? null;
}

export function newCardStatus(map: TicketStatusMap | null): string | null {
  return map?.newCard === undefined ? DEFAULT_STATUS_MAP.newCard : map.newCard;
}

export function pausedStatus(map: TicketStatusMap | null): string | null {
  return map?.paused === undefined ? DEFAULT_STATUS_MAP.paused : map.paused;
}

/**
 * Returns the status map for a ticket. Null stands for the default map. That is used if the ticket is from another
 * project than the board's, because that project's workflow isn't known here.
 */
export function statusMapForTicket(
  link: { projectKey: string | null; statusMap: TicketStatusMap | null },
  ticketKey: string,
): TicketStatusMap | null {
  const { projectKey, statusMap } = link;
  const isOther = projectKey && projectKeyOf(ticketKey).toLowerCase() !== projectKey.toLowerCase();
  return isOther ? null : statusMap;
}
