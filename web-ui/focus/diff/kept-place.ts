import { EditorView } from "@codemirror/view";
import type { LineChange } from "../../shell/diff/line-changes.js";
import type { ShownDiff } from "./shown-diff.js";

/** What stands at the top of a diff. A distance in pixels would mean another line in a view that guesses its heights. */
export interface DiffPlace {
  line: number;
  /** How far the line begins above the edge, in pixels. */
  hidden: number;
}

export function placeOf({ view, scroller }: ShownDiff): DiffPlace | null {
  if (scroller.scrollTop === 0) return null;
  const { top } = scroller.getBoundingClientRect();
  const { from } = view.lineBlockAtHeight(top - view.documentTop);
  const start = view.coordsAtPos(from);
  return { line: view.state.doc.lineAt(from).number, hidden: start ? top - start.top : 0 };
}

export function goToPlace({ view }: ShownDiff, { line, hidden }: DiffPlace): void {
  const { doc } = view.state;
  const { from } = doc.line(Math.min(line, doc.lines));
  view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "start", yMargin: -hidden }) });
}

/** Frames in which the view may still measure before it has drawn a bar. */
const MAX_FRAMES = 10;

/**
 * Gives the focus to a change's first button once it is drawn, and to the text when there is no such change. Returns
 * the function that gives up.
 */
export function focusHunk({ view }: ShownDiff, changes: readonly LineChange[], index: number): () => void {
  const change = changes[index];
  if (!change) {
    view.contentDOM.focus({ preventScroll: true });
    return () => {};
  }
  let frame = 0;
  const look = (left: number) => {
    const button = view.dom.querySelector<HTMLElement>(`[data-hunk="${index}"] button`);
    if (button) return button.focus();
    if (left === MAX_FRAMES) {
      const { doc } = view.state;
      const { from } = doc.line(Math.min(change.fromB + 1, doc.lines));
      view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "center" }) });
    }
    if (left > 0) frame = requestAnimationFrame(() => look(left - 1));
  };
  // The view goes to its place first.
  frame = requestAnimationFrame(() => look(MAX_FRAMES));
  return () => cancelAnimationFrame(frame);
}
