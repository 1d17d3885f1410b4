import { Text, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { LineSummary } from "../../shell/diff/line-changes.js";
import { applyExternal, clearTurnMarks, flashFrom, replaceText, textOf } from "./claude-changes.js";

export type Columns = readonly [start: number, end: number];

/** Through which others drive an editor, whose text is its own. */
export class EditorController {
  private saved: Text;
  private isDirty = false;

  constructor(
    readonly view: EditorView,
    private readonly tellDirty: (isDirty: boolean) => void,
  ) {
    this.saved = view.state.doc;
  }

  getValue(): string {
    return textOf(this.view.state);
  }

  /** Undo passes over it. */
  setValue(text: string): void {
    this.view.dispatch({
      changes: { from: 0, to: this.view.state.doc.length, insert: Text.of(text.split("\n")) },
      annotations: Transaction.addToHistory.of(false),
    });
  }

  /** The text from which unsaved edits count. */
  markSaved(text: string): void {
    const { doc } = this.view.state;
    const saved = Text.of(text.split("\n"));
    this.saved = doc.eq(saved) ? doc : saved;
    this.noteEdit();
  }

  /** After each change of the text. */
  noteEdit(): void {
    const isDirty = !this.view.state.doc.eq(this.saved);
    if (isDirty === this.isDirty) return;
    this.isDirty = isDirty;
    this.tellDirty(isDirty);
  }

  focus(): void {
    this.view.focus();
  }

  /** Without the caret, for what the user did not ask for. */
  showLine(n: number): void {
    const { from } = this.lineAt(n);
    this.view.dispatch({ effects: EditorView.scrollIntoView(from, { y: "center" }) });
  }

  /** Selects what lies between two columns, counted from 0. */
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
