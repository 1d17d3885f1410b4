import { tabStops } from "../../kit/hold-tab.js";
import { topmostModal } from "../../kit/layer.js";
import { isEditableTarget } from "../shortcuts.js";
import { lastPress } from "./last-press.js";

const VIEW_MARK = "data-terminal-id";

/** Marks the element around each terminal view, so that its input can be found by the terminal's id. */
export const viewMark = (terminalId: string) => ({ [VIEW_MARK]: terminalId });

const LATER_MS = [50, 150, 350, 700, 1_500];

/**
 * Focuses a terminal, unless the user is typing elsewhere. Returns false if that didn't work, for instance because the
 * terminal isn't there yet.
 */
export function focusTerminal(terminalId: string): boolean {
  const view = document.querySelector(`[${VIEW_MARK}="${CSS.escape(terminalId)}"]`);
  const input = view?.querySelector("textarea");
  if (!view || !input || isBusyElsewhere(view)) return false;
  input.focus({ preventScroll: true });
  return document.activeElement === input;
}

/** Focuses the next control after a terminal, or the one before it. */
export function leaveTerminal(terminal: Element, isBackwards = false): void {
  const others = tabStops(topmostModal() ?? document.body).filter((stop) => !terminal.contains(stop));
  const isAfter = (stop: Element) =>
    (terminal.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  const next = isBackwards
    ? (others.findLast((stop) => !isAfter(stop)) ?? others.at(-1))
    : (others.find(isAfter) ?? others[0]);
  next?.focus();
}

/**
 * Tries several times to focus a terminal, because it may still be loading or be replaced. Gives up once the user is in
 * a field, a menu or a dialog, because what they type next would go to the agent. Returns the function that stops this.
 */
export function focusTerminalSoon(terminalId: string, delaysMs: readonly number[] = LATER_MS): () => void {
  const timers = delaysMs.map((ms) =>
    setTimeout(() => {
      const view = document.querySelector(`[${VIEW_MARK}="${CSS.escape(terminalId)}"]`);
      if (view?.contains(document.activeElement) || isBusyElsewhere(view)) stop();
      else if (focusTerminal(terminalId)) stop();
    }, ms),
  );
  const stop = () => {
    for (const timer of timers) clearTimeout(timer);
  };
  return stop;
}

/** Whether the user is typing or choosing something outside of any terminal, or has just reached a control with Tab. */
function isBusyElsewhere(view: Element | null): boolean {
  const focused = document.activeElement;
  const modal = topmostModal();
  if (modal && !modal.contains(view)) return true;
  if (!focused || view?.contains(focused)) return false;
  if (lastPress() === "tab" && focused !== document.body) return true;
  const over = focused.closest('[role="menu"], [role="listbox"], [role="dialog"], [data-drawer]');
  if (over && !over.contains(view)) return true;
  return isEditableTarget(focused) && !focused.closest(`[${VIEW_MARK}]`);
}
