import { EditorView } from "@codemirror/view";
import type { LineChange } from "../../shell/diff/line-changes.js";
import type { ShownDiff } from "./shown-diff.js";

/**
 * The line at the top of a diff, to restore the scroll position. A position in pixels could be another line in the next
 * view, because views estimate their heights.
 */
export interface DiffPosition {
  line: number;
  /** How many pixels of the line are hidden above the edge. */
  hidden: number;
}

export function positionOf({ view, scroller }: ShownDiff): DiffPosition | null {
  if (scroller.scrollTop === 0) return null;
  const { top } = scroller.getBoundingClientRect();
  const { from } = view.lineBlockAtHeight(top - view.documentTop);
  const start = view.coordsAtPos(from);
  return { line: view.state.doc.lineAt(from).number, hidden: start ? top - start.top : 0 };
}

export function restorePosition({ view }: ShownDiff, { line, hidden }: DiffPosition): void {
  const { doc } = view.state;
  const { from } = doc.line(Math.min(line, doc.lines));
  view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "start", yMargin: -hidden }) });
}

/** How many frames the view may need before it has drawn the buttons. */
const MAX_FRAMES = 10;

/**
 * Moves the focus to the first button of a change once it is drawn. If there is no such change, moves it to the text.
 * Returns the function that cancels this.
 */
export function focusHunk({ view }: ShownDiff, changes: readonly LineChange[], index: number): () => void {
  const change = changes[index];
  if (!change) {
    view.contentDOM.focus({ preventScroll: true });
    return () => {};
  }
  let frame = 0;
  const check = (left: number) => {
    const button = view.dom.querySelector<HTMLElement>(`[data-hunk="${index}"] button`);
    if (button) return button.focus();
    if (left === MAX_FRAMES) {
      const { doc } = view.state;
      const { from } = doc.line(Math.min(change.fromB + 1, doc.lines));
      view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "center" }) });
    }
    if (left > 0) frame = requestAnimationFrame(() => check(left - 1));
  };
  // Wait for a frame, because the view has to scroll to its position first.
  frame = requestAnimationFrame(() => check(MAX_FRAMES));
  return () => cancelAnimationFrame(frame);
}
