import { getChunks } from "@codemirror/merge";
import type { EditorState, Extension, Range } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";

export interface TextRange {
  from: number;
  to: number;
}

/** A range of consecutive changed lines. */
export interface ChangedBlock extends TextRange {
  /** The parts that differ within the lines, in order. */
  words: readonly TextRange[];
}

type Sign = "+" | "-";

/**
 * Returns the sign before a changed line, for users who don't see the tint or can't tell red from green. It has a
 * label, because screen readers skip the signs themselves.
 */
export function signElement(sign: Sign): HTMLElement {
  const element = document.createElement("span");
  element.className = "cm-sign";
  element.role = "img";
  element.ariaLabel = sign === "+" ? "added" : "removed";
  element.dataset.sign = sign;
  element.textContent = sign;
  return element;
}

class SignWidget extends WidgetType {
  constructor(private readonly sign: Sign) {
    super();
  }

  override eq({ sign }: SignWidget): boolean {
    return sign === this.sign;
  }

  /** Lets the editor handle a click on the sign, which places the caret in its line. */
  override ignoreEvent(): boolean {
    return false;
  }

  toDOM(): HTMLElement {
    return signElement(this.sign);
  }
}

/** The tint and the sign of a changed line. */
const marks = {
  "+": [
    Decoration.line({ class: "cm-changedLine" }),
    Decoration.widget({ widget: new SignWidget("+"), side: -1 }),
  ],
  "-": [
    Decoration.line({ class: "cm-changedLine cm-gone" }),
    Decoration.widget({ widget: new SignWidget("-"), side: -1 }),
  ],
};
const changedWord = Decoration.mark({ class: "cm-changedWord" });

/**
 * Marks the changed lines in the visible part of the editor. `blocksOf` must return at least the blocks in that part.
 */
export function changedLines(
  blocksOf: (state: EditorState, sight: TextRange) => readonly ChangedBlock[],
  signOf: (state: EditorState) => Sign,
): Extension {
  const marksIn = ({ state, viewport }: EditorView): DecorationSet => {
    const lineMarks = marks[signOf(state)];
    const shown: Range<Decoration>[] = [];
    for (const { from, to, words } of blocksOf(state, viewport)) {
      const end = Math.min(to, viewport.to);
      for (let at = Math.max(from, viewport.from); at <= end; ) {
        const line = state.doc.lineAt(at);
        shown.push(...lineMarks.map((mark) => mark.range(line.from)));
        at = line.to + 1;
      }
      const inSight = words.filter((word) => word.from < end && word.to > viewport.from);
      shown.push(...inSight.flatMap((word) => wordMarks(state, word)));
    }
    return Decoration.set(shown, true);
  };
  return [EditorView.decorations.of(marksIn), look];
}

function wordMarks({ doc }: EditorState, word: TextRange): Range<Decoration>[] {
  const shown: Range<Decoration>[] = [];
  for (let at = word.from; at < word.to; ) {
    const line = doc.lineAt(at);
    const marked = markedWord(line.text, line.from, word);
    if (marked) shown.push(changedWord.range(marked.from, marked.to));
    at = line.to + 1;
  }
  return shown;
}

/**
 * Returns the part of a line to mark as changed, without the spaces around it. `start` is the position of the line in
 * the whole text. Null if the whole line is new, or if only spaces differ.
 */
export function markedWord(text: string, start: number, { from, to }: TextRange): TextRange | null {
  const first = Math.max(0, from - start);
  const word = text.slice(first, Math.max(first, to - start));
  if (word.trim() === "" || word.trim() === text.trim()) return null;
  const blanks = word.length - word.trimStart().length;
  return { from: start + first + blanks, to: start + first + word.trimEnd().length };
}

/** The signs have a column of their own, and long lines wrap next to it. */
const look = EditorView.theme({
  ".cm-line, .cm-removedLine": { paddingLeft: "calc(6px + 2ch)" },
  ".cm-sign": {
    display: "inline-block",
    width: "2ch",
    marginLeft: "-2ch",
    userSelect: "none",
  },
  ".cm-sign[data-sign='+']": { color: "var(--text-color-running-badge)" },
  ".cm-sign[data-sign='-']": { color: "var(--text-color-blocked-badge)" },
});

/** Marks the changed lines of both texts in a side-by-side comparison. */
export const comparedLines: Extension = changedLines(
  (state, sight) => {
    const { chunks = [], side = "b" } = getChunks(state) ?? {};
    const last = state.doc.line(state.doc.lines);
    return chunks.flatMap((chunk) => {
      const [from, to] = side === "a" ? [chunk.fromA, chunk.toA - 1] : [chunk.fromB, chunk.toB - 1];
      // Leave out the empty text after the last line break, because it isn't a line.
      const end = last.length === 0 ? Math.min(to, last.from - 1) : to;
      if (end < from || from > sight.to || end < sight.from) return [];
      const words = chunk.changes.map((change) =>
        side === "a"
          ? { from: from + change.fromA, to: from + change.toA }
          : { from: from + change.fromB, to: from + change.toB },
      );
      return [{ from, to: end, words }];
    });
  },
  (state) => (getChunks(state)?.side === "a" ? "-" : "+"),
);
