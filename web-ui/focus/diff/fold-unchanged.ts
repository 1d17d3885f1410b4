/*
 * Replaces long unchanged stretches of a text with a button that shows their number of lines. The
 * folds are computed once, when the state field is created. A click dispatches an effect with the
 * start of its fold, and the field then filters that fold out.
 */
import { type Extension, type Range, StateEffect, StateField, type Text } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { counted } from "../../kit/counted.js";
import type { LineChange } from "../../shell/diff/line-changes.js";
import { COLLAPSED } from "../editor/compare-view.js";

const unfold = StateEffect.define<number>();

/** Folds long unchanged sections, like the view that shows both texts next to each other. */
export function foldUnchanged(changes: readonly LineChange[]): Extension {
  // The positions are not mapped through edits, so they hold only while the text stays the same.
  return StateField.define<DecorationSet>({
    create: ({ doc }) => Decoration.set(foldsIn(doc, changes)),
    update: (folds, { effects }) => {
      const opened = effects.filter((effect) => effect.is(unfold)).map(({ value }) => value);
      return opened.length > 0 ? folds.update({ filter: (from) => !opened.includes(from) }) : folds;
    },
    provide: (field) => EditorView.decorations.from(field),
  });
}

function foldsIn(doc: Text, changes: readonly LineChange[]): Range<Decoration>[] {
  const { margin, minSize } = COLLAPSED;
  // Holds the end of each unchanged stretch: one before each change and one at the end of the
  // text.
  const ends = [...changes.map(({ fromB }) => fromB - margin), doc.lines];
  return ends.flatMap((end, index) => {
    const before = changes[index - 1];
    const start = before ? before.toB + margin : 0;
    if (end - start < minSize) return [];
    const [from, to] = [doc.line(start + 1).from, doc.line(end).to];
    return [Decoration.replace({ widget: new Fold(end - start, from), block: true }).range(from, to)];
  });
}

class Fold extends WidgetType {
  constructor(
    private readonly lines: number,
    private readonly from: number,
  ) {
    super();
  }

  /**
   * The start has to match as well, because the click handler of a reused button sends it.
   */
  override eq({ lines, from }: Fold): boolean {
    return lines === this.lines && from === this.from;
  }

  toDOM(view: EditorView): HTMLElement {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "cm-collapsedLines";
    button.textContent = counted(this.lines, "unchanged line");
    button.addEventListener("click", () => {
      view.dispatch({ effects: unfold.of(this.from) });
      // Focus the text, because the clicked button is gone. Otherwise the next Tab would start at the top of the page.
      view.focus();
    });
    return button;
  }
}
