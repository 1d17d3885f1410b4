import { isolateHistory } from "@codemirror/commands";
import {
  type EditorState,
  type Extension,
  type Range,
  StateEffect,
  StateField,
  type Text,
  Transaction,
  type TransactionSpec,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, WidgetType } from "@codemirror/view";
import { diffLines, editsBetween, type LineSummary } from "../../shell/diff/line-changes.js";

const FLASH_MS = 3_000;
const AGE_POLL_MS = 5_000;

interface ShownChange {
  lines: LineSummary;
  byClaude: boolean;
  /** When the change was made. */
  at: number;
}

const showChange = StateEffect.define<ShownChange>();
const endFlash = StateEffect.define<null>();
const endTurn = StateEffect.define<null>();

const addedLine = Decoration.line({ class: "cm-claude-added" });
const turnLine = Decoration.line({
  class: "cm-claude-turn",
  attributes: { title: "Changed by Claude this turn" },
});

class RemovedLines extends WidgetType {
  constructor(private readonly text: string) {
    super();
  }

  override eq(other: RemovedLines): boolean {
    return other.text === this.text;
  }

  toDOM(): HTMLElement {
    const block = document.createElement("pre");
    block.className = "cm-claude-removed";
    block.setAttribute("aria-hidden", "true");
    block.textContent = this.text.replace(/\n$/, "");
    return block;
  }
}

class AgeNote extends WidgetType {
  constructor(private readonly at: number) {
    super();
  }

  override eq(other: AgeNote): boolean {
    return other.at === this.at;
  }

  toDOM(): HTMLElement {
    const note = document.createElement("span");
    note.className = "cm-claude-ago";
    note.dataset.at = String(this.at);
    note.textContent = ageText(this.at);
    return note;
  }
}

export function ageText(at: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.round((now - at) / 1000));
  return `Claude · ${seconds < 60 ? `${seconds}s` : `${Math.round(seconds / 60)}m`} ago`;
}

/** Marks for a moment what was changed from outside of the editor. */
const flash = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { changes, effects, newDoc }) {
    let next = marks.map(changes);
    for (const effect of effects) {
      if (effect.is(endFlash)) next = Decoration.none;
      if (effect.is(showChange)) next = flashMarks(newDoc, effect.value.lines);
    }
    return next;
  },
  provide: (field) => EditorView.decorations.from(field),
});

function flashMarks(doc: Text, { added, removed }: LineSummary): DecorationSet {
  const blocks = removed.map(({ afterLine, text }) => {
    const isBelow = afterLine > doc.lines;
    const widget = Decoration.widget({
      widget: new RemovedLines(text),
      block: true,
      side: isBelow ? 1 : -1,
    });
    return widget.range(isBelow ? doc.length : doc.line(Math.max(1, afterLine)).from);
  });
  return Decoration.set([...lineStarts(doc, added).map((from) => addedLine.range(from)), ...blocks], true);
}

/** Marks the lines that the agent has changed in this turn. */
const turn = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { changes, effects, newDoc }) {
    let next = marks.map(changes);
    for (const effect of effects) {
      if (effect.is(endTurn)) next = Decoration.none;
      if (effect.is(showChange) && effect.value.byClaude) next = withTurn(next, newDoc, effect.value);
    }
    return next;
  },
  provide: (field) => EditorView.decorations.from(field),
});

function withTurn(marks: DecorationSet, doc: Text, { lines, at }: ShownChange): DecorationSet {
  const starts = new Set(lineStarts(doc, lines.added));
  const notes = lines.added.flatMap(([first]) => {
    const line = first <= doc.lines ? doc.line(first) : null;
    const note = Decoration.widget({ widget: new AgeNote(at), side: 1 });
    return line ? [note.range(line.to)] : [];
  });
  const add: Range<Decoration>[] = [...[...starts].map((from) => turnLine.range(from)), ...notes];
  // Remove the old marks of these lines, because each line has only one mark and one note.
  const filter = (from: number) => !starts.has(doc.lineAt(from).from);
  return marks.update({ filter, add, sort: true });
}

function lineStarts(doc: Text, ranges: LineSummary["added"]): number[] {
  return ranges.flatMap(([first, last]) => {
    const count = Math.min(last, doc.lines) - first + 1;
    return Array.from({ length: Math.max(0, count) }, (_, index) => doc.line(first + index).from);
  });
}

/** Updates the ages in the notes without changing the editor's state. */
const claudeAgeTicker = ViewPlugin.define((view) => {
  const timer = setInterval(() => {
    for (const note of view.dom.querySelectorAll<HTMLElement>(".cm-claude-ago")) {
      note.textContent = ageText(Number(note.dataset.at));
    }
  }, AGE_POLL_MS);
  return { destroy: () => clearInterval(timer) };
});

const look = EditorView.baseTheme({
  ".cm-claude-added": { backgroundColor: "color-mix(in srgb, var(--color-running) 12%, transparent)" },
  ".cm-claude-removed": {
    margin: "0",
    padding: "0 6px",
    font: "inherit",
    whiteSpace: "pre-wrap",
    color: "var(--text-color-blocked)",
    backgroundColor: "color-mix(in srgb, var(--color-blocked) 12%, transparent)",
    textDecoration: "line-through",
  },
  ".cm-claude-turn": { boxShadow: "inset 2px 0 var(--color-running)" },
  ".cm-claude-ago": { marginLeft: "2em", color: "var(--text-color-faint)", fontSize: "0.85em" },
});

/** Marks changes that were made outside of the editor. The agent's changes stay marked until its turn ends. */
export const claudeChangeMarks: Extension = [flash, turn, claudeAgeTicker, look];

const flashTimers = new WeakMap<EditorView, ReturnType<typeof setTimeout>>();

function markChanges(
  view: EditorView,
  lines: LineSummary,
  byClaude: boolean,
  spec: TransactionSpec = {},
  at = Date.now(),
): void {
  clearTimeout(flashTimers.get(view));
  flashTimers.set(
    view,
    setTimeout(() => view.dispatch({ effects: endFlash.of(null) }), FLASH_MS),
  );
  view.dispatch(spec, { effects: showChange.of({ lines, byClaude, at }) });
}

/**
 * Replaces the editor's text with a text from outside, such as a new version on the disk. Makes the smallest possible
 * edits, which Undo skips. Returns null if the text is the same.
 */
export function applyExternal(
  view: EditorView,
  text: string,
  byClaude: boolean,
  isMarked = true,
): LineSummary | null {
  const before = textOf(view.state);
  if (before === text) return null;
  const spec: TransactionSpec = {
    changes: editsBetween(before, text),
    annotations: [Transaction.addToHistory.of(false), Transaction.remote.of(true)],
  };
  const lines = diffLines(before, text);
  if (isMarked) markChanges(view, lines, byClaude, spec);
  else view.dispatch(spec);
  return lines;
}

/** Replaces the text in one step that can be undone, because the old text may not exist anywhere else. */
export function replaceText(view: EditorView, text: string): void {
  const before = textOf(view.state);
  if (before === text) return;
  view.dispatch({ changes: editsBetween(before, text), annotations: isolateHistory.of("full") });
}

/**
 * Marks what has changed since an older text. `at` is the time of the change and defaults to now. Returns null if
 * nothing has changed.
 */
export function flashFrom(
  view: EditorView,
  before: string,
  byClaude: boolean,
  at?: number,
): LineSummary | null {
  const lines = diffLines(before, textOf(view.state));
  if (lines.firstLine === null) return null;
  markChanges(view, lines, byClaude, {}, at);
  return lines;
}

export function clearTurnMarks(view: EditorView): void {
  view.dispatch({ effects: endTurn.of(null) });
}

export function textOf({ doc }: EditorState): string {
  return doc.toString();
}
