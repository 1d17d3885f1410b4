import { linkedCard } from "../../../common/cowork/linked-card.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { itemViews } from "../item-views.js";
import type { ProjectScope } from "../recent-work/group-items.js";

/** What the middle of the screen shows instead of the start page. */
export interface OpenPage {
  itemId: string;
  /** Whether to show the conversation with the item's agent, instead of the page for the item's type. */
  isSession: boolean;
  /** Whether the page was opened from the conversation with the item's agent. Closing the page then returns there. */
  isResult?: boolean;
}

export type OpenDialog =
  { kind: "item"; itemId: string } | { kind: "workflow"; key: string; opened?: string };

/** Stores only the ids of items, so that the screen always shows their latest version. */
export interface ScreenState {
  leftView: "main" | "projects";
  scope: ProjectScope;
  page: OpenPage | null;
  dialog: OpenDialog | null;
}

export const firstState: ScreenState = { leftView: "main", scope: "all", page: null, dialog: null };

/** Opens an item from a list. If an agent works on it in a card, opens that session, whatever the item's type. */
export function openItem(at: ScreenState, { id: itemId, type, links }: CoworkItem): ScreenState {
  const main: ScreenState = { ...at, leftView: "main" };
  if (linkedCard(links)) return openSession(at, itemId);
  const view = viewOf(type);
  if (!view) return main;
  return view.kind === "page"
    ? { ...main, page: { itemId, isSession: false }, dialog: null }
    : { ...main, dialog: { kind: "item", itemId } };
}

function viewOf(type: string) {
  return Object.hasOwn(itemViews, type) ? itemViews[type] : undefined;
}

/** Types whose view shows something other than a result, such as an old chat or a form. */
const WITHOUT_RESULT = ["chat", "dna", "site-update", "wpdeploy"];

/** Whether an item has its own result, besides the files that its agent has made. */
export function hasResult({ type, output }: Pick<CoworkItem, "type" | "output">): boolean {
  return Boolean(output) && !WITHOUT_RESULT.includes(type) && viewOf(type) !== undefined;
}

/** Opens the result that an item had before the user continued it in a session. */
export function openResult(at: ScreenState, { id: itemId, type }: CoworkItem): ScreenState {
  return viewOf(type)?.kind === "page"
    ? { ...at, page: { itemId, isSession: false, isResult: true }, dialog: null }
    : { ...at, dialog: { kind: "item", itemId } };
}

export function openSession(at: ScreenState, itemId: string): ScreenState {
  return { ...at, leftView: "main", page: { itemId, isSession: true }, dialog: null };
}

export function openWorkflow(at: ScreenState, key: string, opened?: string): ScreenState {
  return { ...at, leftView: "main", page: null, dialog: { kind: "workflow", key, opened } };
}

export function closePage(at: ScreenState): ScreenState {
  return at.page?.isResult ? openSession(at, at.page.itemId) : { ...at, page: null };
}

/** Closes the dialog. Also closes a session behind it, unless the dialog showed a result of that session's item. */
export function closeDialog(at: ScreenState): ScreenState {
  const isOwnSession = at.dialog?.kind === "item" && at.dialog.itemId === at.page?.itemId;
  return { ...at, dialog: null, page: at.page?.isSession && !isOwnSession ? null : at.page };
}

/** The workflows collapse while something else is open, unless the user has decided otherwise. */
export function areWorkflowsOpen(stored: string | null, isSomethingOpen: boolean): boolean {
  return stored === "open" || (stored !== "closed" && !isSomethingOpen);
}
