import type { ReviewComment } from "../../../common/reviews/comment.js";
import { KeptState } from "../../shell/kept-state.js";
import { FIRST_FILTER, type InboxFilter, stillSelected } from "./inbox-rules.js";

interface InboxState {
  filter: InboxFilter;
  selected: ReadonlySet<string>;
  /** The keys of collapsed groups. */
  collapsed: ReadonlySet<string>;
  /** The id of the request whose reply box is open. */
  replyTo: string | null;
}

/**
 * The state of the list of requests. Kept outside of the screen, because actions such as closing requests continue when
 * the user leaves it, and then change this state.
 */
export const inbox = new KeptState<InboxState>({
  filter: FIRST_FILTER,
  selected: new Set(),
  collapsed: new Set(),
  replyTo: null,
});

/** Changes the filter, and resets choices that no longer apply. */
export function changeFilter(change: Partial<InboxFilter>): void {
  const { filter, selected } = inbox.get();
  const isOtherList = change.status !== undefined || change.source !== undefined;
  inbox.change({
    filter: {
      ...filter,
      ...(isOtherList && { client: "" }),
      ...((isOtherList || change.client !== undefined) && { page: "" }),
      ...change,
    },
    selected: change.status === undefined ? selected : new Set(),
  });
}

export function select(ids: readonly string[], isSelected: boolean): void {
  inbox.change({ selected: changed(inbox.get().selected, ids, isSelected) });
}

let lastList: readonly ReviewComment[] = [];

/** Unselects requests that are gone or that a colleague has closed. Call this whenever the list was read again. */
export function followList(list: readonly ReviewComment[]): void {
  const { selected } = inbox.get();
  const still = stillSelected(selected, lastList, list);
  lastList = list;
  if (still !== selected) inbox.change({ selected: still });
}

export function toggleGroup(key: string): void {
  const { collapsed } = inbox.get();
  inbox.change({ collapsed: changed(collapsed, [key], !collapsed.has(key)) });
}

function changed(before: ReadonlySet<string>, keys: readonly string[], isIn: boolean): ReadonlySet<string> {
  const after = new Set(before);
  for (const key of keys) {
    if (isIn) after.add(key);
    else after.delete(key);
  }
  return after;
}
