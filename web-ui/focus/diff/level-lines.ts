import { type EditorState, type Extension, StateEffect, StateField } from "@codemirror/state";
import { BlockType, Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import type { LineChange } from "../../shell/diff/line-changes.js";
import { isReviewComment } from "../editor/review-comments.js";
import { isHunkBar } from "./hunk-bars.js";

/** An empty block in the old text, which keeps the lines below it level with those of the new text. */
interface Gap {
  /** The line next to the block, counted from 0. */
  line: number;
  side: -1 | 1;
  height: number;
}

const setGaps = StateEffect.define<readonly Gap[]>();

/** Shows the gaps that `alignUnchangedLines` finds. Use it in the editor of the old text. */
export const levelGaps: Extension = StateField.define<{ gaps: readonly Gap[]; blocks: DecorationSet }>({
  create: () => ({ gaps: [], blocks: Decoration.none }),
  update(shown, { effects, newDoc }) {
    const given = effects.find((effect) => effect.is(setGaps));
    if (!given?.is(setGaps)) return shown;
    const blocks = given.value.map(({ line, side, height }) => {
      const { from, to } = newDoc.line(line + 1);
      return Decoration.widget({ widget: new EmptyBlock(height), block: true, side }).range(
        side < 0 ? from : to,
      );
    });
    return { gaps: given.value, blocks: Decoration.set(blocks, true) };
  },
  provide: (field) => EditorView.decorations.from(field, ({ blocks }) => blocks),
});

class EmptyBlock extends WidgetType {
  constructor(private readonly height: number) {
    super();
  }

  override eq({ height }: EmptyBlock): boolean {
    return height === this.height;
  }

  override get estimatedHeight(): number {
    return this.height;
  }

  toDOM(): HTMLElement {
    const block = document.createElement("div");
    block.style.height = `${this.height}px`;
    return block;
  }
}

/**
 * Keeps unchanged lines next to each other. Comments and buttons in the new text push down the lines below them, but
 * the library only aligns both texts after the next change. So this adds a gap of the same height to the old text. Use
 * it in the editor of the new text.
 */
export function alignUnchangedLines(changes: readonly LineChange[], oldText: () => EditorView): Extension {
  let last = "";
  return EditorView.updateListener.of(({ view, heightChanged }) => {
    if (!heightChanged) return;
    const gaps = gapsFor(view, changes);
    const now = JSON.stringify(gaps);
    if (now === last) return;
    last = now;
    oldText().dispatch({ effects: setGaps.of(gaps) });
  });
}

function gapsFor(view: EditorView, changes: readonly LineChange[]): Gap[] {
  return linesWithBlocks(view.state).flatMap((number) => {
    const line = unchangedLineOf(number - 1, changes);
    if (line === null) return [];
    const { type } = view.lineBlockAt(view.state.doc.line(number).from);
    const parts = Array.isArray(type) ? type.filter(({ widget }) => isOwnBlock(widget)) : [];
    return parts.map((part) => ({
      line,
      side: part.type === BlockType.WidgetBefore ? (-1 as const) : (1 as const),
      height: part.height,
    }));
  });
}

function isOwnBlock(widget: unknown): boolean {
  return isReviewComment(widget) || isHunkBar(widget);
}

function linesWithBlocks(state: EditorState): number[] {
  const lines = new Set<number>();
  for (const marks of state.facet(EditorView.decorations)) {
    if (typeof marks === "function") continue;
    for (const at = marks.iter(); at.value; at.next()) {
      if (isOwnBlock(at.value.spec.widget)) lines.add(state.doc.lineAt(at.from).number);
    }
  }
  return [...lines].sort((one, other) => one - other);
}

/** Returns the line of the old text that equals this line of the new one. Null if the line was changed. */
export function unchangedLineOf(line: number, changes: readonly LineChange[]): number | null {
  const before = changes.findLast(({ fromB }) => fromB <= line);
  if (!before) return line;
  return line < before.toB ? null : line - before.toB + before.toA;
}
