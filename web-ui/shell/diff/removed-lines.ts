import { highlightingFor, type Language } from "@codemirror/language";
import { type EditorView, WidgetType } from "@codemirror/view";
import type { Tree } from "@lezer/common";
import { highlightTree } from "@lezer/highlight";
import { markedWord, signElement, type TextRange } from "./changed-lines.js";

/** Parsing a longer text would block the page, so its removed lines have no colours. */
const MAX_COLORED = 300_000;
const LINE_PX = 20;

/** The old version of a text, for the widgets that show parts of it. */
export class OldText {
  private tree: Tree | null | undefined;

  constructor(
    readonly text: string,
    readonly language: Language | null,
  ) {}

  /** Parses the whole text when the first of its lines is shown, because a comment may have started far above. */
  syntax(): Tree | null {
    if (this.tree === undefined) {
      const canRead = this.language && this.text.length <= MAX_COLORED;
      this.tree = canRead ? this.language.parser.parse(this.text) : null;
    }
    return this.tree;
  }
}

/** Shows removed lines above the lines that replaced them. */
export class RemovedLines extends WidgetType {
  private readonly lines: readonly string[];

  constructor(
    private readonly old: OldText,
    private readonly range: TextRange,
    /** The parts that differ within the lines, in order. */
    private readonly words: readonly TextRange[],
  ) {
    super();
    this.lines = old.text.slice(range.from, range.to).split("\n");
  }

  override eq(other: RemovedLines): boolean {
    const [own, others] = [this, other].map(({ lines, words, range }) =>
      JSON.stringify([lines, words.map(({ from, to }) => [from - range.from, to - from])]),
    );
    return own === others && other.old.language === this.old.language;
  }

  override get estimatedHeight(): number {
    return this.lines.length * LINE_PX;
  }

  toDOM(view: EditorView): HTMLElement {
    const block = document.createElement("div");
    block.className = "cm-removedLines";
    let from = this.range.from;
    for (const text of this.lines) {
      block.append(this.drawLine(view, text, from));
      from += text.length + 1;
    }
    return block;
  }

  private drawLine(view: EditorView, text: string, from: number): HTMLElement {
    const to = from + text.length;
    const row = document.createElement("div");
    row.className = "cm-removedLine";
    row.append(signElement("-"));
    const words = this.words.flatMap((word) => markedWord(text, from, word) ?? []);
    let done = from;
    const put = (end: number, color: string) => {
      while (done < end) {
        const word = words.find((each) => each.to > done);
        const isIn = word !== undefined && word.from <= done;
        const next = Math.min(end, (isIn ? word.to : word?.from) ?? end);
        const piece = row.appendChild(document.createElement("span"));
        piece.className = isIn ? `${color} cm-changedWord` : color;
        piece.textContent = text.slice(done - from, next - from);
        done = next;
      }
    };
    const tree = this.old.syntax();
    const colors = {
      style: (tags: Parameters<typeof highlightingFor>[1]) => highlightingFor(view.state, tags),
    };
    const color = (start: number, end: number, name: string) => {
      put(start, "");
      put(end, name);
    };
    if (tree) highlightTree(tree, colors, color, from, to);
    put(to, "");
    return row;
  }
}
