/*
 * Builds the editable list that gives ticket statuses to board columns, new cards and paused
 * sessions. statusRows resolves the saved map, or the defaults, into one complete map, and a row's
 * withStatus puts a single change over it. The rows hold on to that map, so they must be built
 * again after a save, or the next change would bring back older statuses.
 */
import { ownValue } from "../../../common/json.js";
import { isInProgress, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { RpcOutputs } from "../../kit/rpc.js";

type Link = RpcOutputs["marrowby"]["projectLink"];
export type StatusMap = NonNullable<Link["statusMap"]>;

export interface StatusRow {
  key: string;
  label: string;
  status: string | null;
  /** Returns the whole map with another status in this row, and the map as it was before. */
  withStatus: (status: string | null) => { statusMap: StatusMap; began: { statusMap: StatusMap } };
}

/** Returns the rows of the editor. As soon as one of them is changed, the statuses of all rows are saved. */
export function statusRows(
  columns: readonly { id: string; title: string; position: number }[],
  { statusMap: saved, defaultStatusMap: defaults }: Pick<Link, "statusMap" | "defaultStatusMap">,
): StatusRow[] {
  const statusOf = (id: string) => {
    // Once a map is saved, a column that it doesn't contain gets null, not its default.
    if (saved) return ownValue(saved.columns, id) ?? null;
    // In-progress columns share the default under "in-progress", whatever their own id.
    return ownValue(defaults.columns, isInProgress(id) ? "in-progress" : id) ?? null;
  };
  // filter returns a new array, so the sort leaves the caller's columns as they were. Trash comes
  // last whatever its position, even when columns lacks it.
  const listed = columns.filter(({ id }) => id !== TRASH_COLUMN).sort((a, b) => a.position - b.position);
  const rows = [...listed, { id: TRASH_COLUMN, title: "Trash" }];
  // A saved null for newCard or paused means no status and stays null. Only undefined falls back
  // to the default.
  const map = {
    columns: Object.fromEntries(rows.map(({ id }) => [id, statusOf(id)])),
    newCard: saved?.newCard === undefined ? (defaults.newCard ?? null) : saved.newCard,
    paused: saved?.paused === undefined ? (defaults.paused ?? null) : saved.paused,
  };
  const changed = (part: Partial<StatusMap>) => ({
    statusMap: { ...map, ...part },
    began: { statusMap: map },
  });
  return [
    ...rows.map(({ id, title }) => ({
      key: `column ${id}`,
      label: title,
      status: statusOf(id),
      withStatus: (status: string | null) => changed({ columns: { ...map.columns, [id]: status } }),
    })),
    {
      key: "newCard",
      label: "New card in Backlog",
      status: map.newCard,
      withStatus: (newCard) => changed({ newCard }),
    },
    {
      key: "paused",
      label: "Session paused",
      status: map.paused,
      withStatus: (paused) => changed({ paused }),
    },
  ];
}
