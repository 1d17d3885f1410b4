import type { LanguageSupport } from "@codemirror/language";
import { presentableDiff } from "@codemirror/merge";
import {
  Compartment,
  EditorState,
  type Extension,
  type Range,
  Text,
  type Transaction,
} from "@codemirror/state";
import { Decoration, EditorView, lineNumbers, WidgetType } from "@codemirror/view";
import { counted } from "../../kit/counted.js";
import { excerptTheme } from "../editor/theme.js";
import { type ChangedBlock, changedLines, type TextRange } from "./changed-lines.js";
import { editsBetween, startsOf } from "./line-changes.js";
import { LETTERS } from "./merge-diff.js";
import { type ComparedText, leftOut } from "./patch-files.js";
import { OldText, RemovedLines } from "./removed-lines.js";
import { scrollerAround } from "./scroller-around.js";

interface InlineDiffOptions {
  parent: HTMLElement;
  text: ComparedText;
  language: LanguageSupport | null;
  /** Whether to mark what differs within the changed lines. */
  marksWords: boolean;
  extensions: Extension;
}

/** Two versions of a text in one column. Destroy its `view` to remove it. */
export interface InlineDiff {
  /** The editor with the new text. If the text was deleted, it contains the old one. */
  view: EditorView;
  /** Updates only what has changed, and keeps the line that the user is reading in its place. */
  show(text: ComparedText, language: LanguageSupport | null): void;
}

export function showInline(options: InlineDiffOptions): InlineDiff {
  const { parent, marksWords, extensions } = options;
  const slot = new Compartment();
  const contentOf = (text: ComparedText, language: LanguageSupport | null): Extension => [
    language ?? [],
    changesOf(text, language, marksWords),
  ];
  const view = new EditorView({
    parent,
    state: EditorState.create({
      doc: Text.of([...shownLines(options.text)]),
      extensions: [
        EditorState.readOnly.of(true),
        EditorView.editable.of(false),
        extensions,
        excerptTheme,
        EditorView.lineWrapping,
        slot.of(contentOf(options.text, options.language)),
      ],
    }),
  });
  const show = (text: ComparedText, language: LanguageSupport | null) => {
    const change = view.state.update({
      changes: editsBetween(view.state.doc.toString(), shownLines(text).join("\n")),
      effects: slot.reconfigure(contentOf(text, language)),
    });
    keepPosition(view, change);
  };
  return { view, show };
}

/**
 * Applies a change. If the editor is part of a longer page that scrolls, keeps the line at the upper edge of the
 * visible part in place. If the whole editor is above that edge, most browsers do this themselves, and correcting it
 * twice would move the page.
 */
function keepPosition(view: EditorView, change: Transaction): void {
  const scroller = scrollerAround(view.dom);
  const edge = scroller ? scroller.getBoundingClientRect().top - view.documentTop : 0;
  const isOwn = edge < view.contentHeight || !CSS.supports("overflow-anchor", "auto");
  const read = edge > 0 && isOwn ? view.lineBlockAtHeight(edge) : null;
  view.dispatch(change);
  if (!scroller || !read) return;
  // This call makes the editor measure its new lines.
  view.lineBlockAtHeight(0);
  scroller.scrollTop += view.lineBlockAt(change.changes.mapPos(read.from, 1)).top - read.top;
}

/** Returns the lines to show: the new ones, or the old ones of a deleted text. */
function shownLines({ before, after }: ComparedText): readonly string[] {
  if (after.length > 0) return after;
  return before.length > 0 ? before : [""];
}

function changesOf(text: ComparedText, language: LanguageSupport | null, marksWords: boolean): Extension {
  const { before, after, changes } = text;
  if (after.length === 0) {
    const all = { from: 0, to: before.join("\n").length, words: [] };
    return [
      changedLines(
        () => [all],
        () => "-",
      ),
      lineNumbers({ formatNumber: () => "" }),
    ];
  }
  const starts = { a: startsOf(before), b: startsOf(after) };
  const old = new OldText(before.join("\n"), language?.language ?? null);
  const now = after.join("\n");
  const blocks: ChangedBlock[] = [];
  const widgets: Range<Decoration>[] = leftOut(text).map(({ at, lines }) =>
    Decoration.widget({ widget: new LeftOut(lines), block: true, side: -2 }).range(
      starts.b[at] ?? now.length,
    ),
  );
  for (const { fromA, toA, fromB, toB } of changes) {
    const gone = rangeOf(starts.a, old.text, fromA, toA);
    const come = rangeOf(starts.b, now, fromB, toB);
    const words =
      marksWords && gone && come
        ? presentableDiff(old.text.slice(gone.from, gone.to), now.slice(come.from, come.to), LETTERS)
        : [];
    if (come) {
      blocks.push({ ...come, words: words.map((word) => moved(word.fromB, word.toB, come.from)) });
    }
    if (gone) {
      const oldWords = words.map((word) => moved(word.fromA, word.toA, gone.from));
      const isBelow = fromB >= after.length;
      const widget = new RemovedLines(old, gone, oldWords);
      const block = Decoration.widget({ widget, block: true, side: isBelow ? 1 : -1 });
      widgets.push(block.range(isBelow ? now.length : (starts.b[fromB] ?? 0)));
    }
  }
  return [
    EditorView.decorations.of(Decoration.set(widgets, true)),
    changedLines(
      (_, sight) => blocks.filter(({ from, to }) => from <= sight.to && to >= sight.from),
      () => "+",
    ),
    lineNumbers(text.stretches && { formatNumber: numbersOf(text) }),
  ];
}

const moved = (from: number, to: number, by: number): TextRange => ({ from: from + by, to: to + by });

/** Returns the range of whole lines in the text, without their last line break. Null if there are no lines. */
function rangeOf(starts: readonly number[], text: string, first: number, end: number): TextRange | null {
  return first < end ? { from: starts[first] ?? 0, to: (starts[end] ?? text.length + 1) - 1 } : null;
}

/** Returns a function that turns the number of a shown line into its number in the whole file. */
function numbersOf({ after, stretches = [] }: ComparedText): (line: number) => string {
  return (line) => {
    // To measure how wide the line numbers are, the editor also asks for a number beyond the last line.
    const at = Math.min(line, after.length) - 1;
    const stretch = stretches.findLast((each) => each.at <= at);
    return String(stretch ? stretch.line + at - stretch.at : line);
  };
}

/** Says how many lines a patch leaves out at this point. */
class LeftOut extends WidgetType {
  constructor(private readonly lines: number) {
    super();
  }

  override eq({ lines }: LeftOut): boolean {
    return lines === this.lines;
  }

  toDOM(): HTMLElement {
    const note = document.createElement("div");
    note.className = "cm-leftOut";
    note.textContent = `${counted(this.lines, "unchanged line")}`;
    return note;
  }
}
