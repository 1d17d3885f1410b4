import { linkedCard } from "../../../common/cowork/linked-card.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { itemViews } from "../item-views.js";
import type { ProjectScope } from "../recent-work/group-items.js";

/** What the middle shows in place of the welcome. */
export interface OpenPage {
  itemId: string;
  /** The conversation with the item's agent; else the page of its type. */
  isSession: boolean;
  /** It was opened from that conversation, which takes its place again. */
  isResult?: boolean;
}

export type OpenDialog =
  { kind: "item"; itemId: string } | { kind: "workflow"; key: string; opened?: string };

/** Items go by their ids: what is shown of them is always the newest. */
export interface ScreenState {
  leftView: "main" | "projects";
  scope: ProjectScope;
  page: OpenPage | null;
  dialog: OpenDialog | null;
}

export const firstState: ScreenState = { leftView: "main", scope: "all", page: null, dialog: null };

/** An item of a list. One that a card carries out opens its session, whatever its type. */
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

/** What opens without a card shows something else than a result. */
const WITHOUT_RESULT = ["chat", "dna", "site-update", "wpdeploy"];

/** Whether an item has a result of its own, besides what its agent has left in files. */
export function hasResult({ type, output }: Pick<CoworkItem, "type" | "output">): boolean {
  return Boolean(output) && !WITHOUT_RESULT.includes(type) && viewOf(type) !== undefined;
}

/** What an item had as its result before somebody went on with it in a session. */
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

/** Under a dialog lies the welcome, but for a page of another kind than a session, and the session of a result. */
export function closeDialog(at: ScreenState): ScreenState {
  const isOwnSession = at.dialog?.kind === "item" && at.dialog.itemId === at.page?.itemId;
  return { ...at, dialog: null, page: at.page?.isSession && !isOwnSession ? null : at.page };
}

/** The workflows fold by themselves while something is open, until the user decides. */
export function areWorkflowsOpen(stored: string | null, isSomethingOpen: boolean): boolean {
  return stored === "open" || (stored !== "closed" && !isSomethingOpen);
}
