import { Text, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { LineSummary } from "../../shell/diff/line-changes.js";
import { applyExternal, clearTurnMarks, flashFrom, replaceText, textOf } from "./claude-changes.js";

export type Columns = readonly [start: number, end: number];

/** Lets other components control an editor, which owns its text. */
export class EditorController {
  private saved: Text;
  private isDirty = false;

  constructor(
    readonly view: EditorView,
    private readonly reportDirty: (isDirty: boolean) => void,
  ) {
    this.saved = view.state.doc;
  }

  getValue(): string {
    return textOf(this.view.state);
  }

  /** Replaces the text. Undo skips this. */
  setValue(text: string): void {
    this.view.dispatch({
      changes: { from: 0, to: this.view.state.doc.length, insert: Text.of(text.split("\n")) },
      annotations: Transaction.addToHistory.of(false),
    });
  }

  /** Sets the text that the file has on disk. Edits count as unsaved if they differ from it. */
  markSaved(text: string): void {
    const { doc } = this.view.state;
    const saved = Text.of(text.split("\n"));
    this.saved = doc.eq(saved) ? doc : saved;
    this.noteEdit();
  }

  /** Must be called after each change of the text. */
  noteEdit(): void {
    const isDirty = !this.view.state.doc.eq(this.saved);
    if (isDirty === this.isDirty) return;
    this.isDirty = isDirty;
    this.reportDirty(isDirty);
  }

  focus(): void {
    this.view.focus();
  }

  /** Scrolls to a line without moving the caret, for changes that the user didn't ask for. */
  showLine(n: number): void {
    const { from } = this.lineAt(n);
    this.view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "center" }) });
  }

  /** Scrolls to a line, and selects the text between two columns. Columns start at 0. */
  revealLine(n: number, [start, end]: Columns = [0, 0]): void {
    const { from, to } = this.lineAt(n);
    const anchor = Math.min(from + start, to);
    this.view.dispatch({
      selection: { anchor, head: Math.min(from + end, to) },
      effects: EditorView.scrollIntoView(anchor, { y: "center" }),
    });
  }

  applyExternal(text: string, byClaude: boolean, isMarked = true): LineSummary | null {
    return applyExternal(this.view, text, byClaude, isMarked);
  }

  replaceText(text: string): void {
    replaceText(this.view, text);
  }

  flashFrom(before: string, byClaude: boolean, at?: number): LineSummary | null {
    return flashFrom(this.view, before, byClaude, at);
  }

  clearTurnMarks(): void {
    clearTurnMarks(this.view);
  }

  private lineAt(n: number) {
    const { doc } = this.view.state;
    return doc.line(Math.min(Math.max(1, n), doc.lines));
  }
}
