/*
 * Draws a row of buttons at each change of the new text and reports a click as an action and the
 * index of the change. A state field holds the rows as block widgets, and `lockHunkBars`
 * dispatches an effect that makes the field build them again, enabled or disabled. Changes and
 * actions are fixed when the extension is made, so other hunks need a new extension.
 */
import { type Extension, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import type { LineChange } from "../../shell/diff/line-changes.js";
import { widgetButton } from "../editor/widget-button.js";
import type { HunkActionKind } from "./file-actions.js";

const texts: Record<HunkActionKind, { label: string; title: string }> = {
  stage: { label: "Stage hunk", title: "Add this change to what the next commit holds" },
  unstage: { label: "Unstage hunk", title: "Take this change back out of the staged version" },
  discard: { label: "Discard hunk", title: "Put these lines back the way they were" },
};

const setLocked = StateEffect.define<boolean>();

/** Disables the buttons while the agent is working. */
export function lockHunkBars(view: EditorView, isLocked: boolean): void {
  // Changes nothing in a view that was built without actions, because no field reads the effect
  // there.
  view.dispatch({ effects: setLocked.of(isLocked) });
}

interface HunkBarOptions {
  changes: readonly LineChange[];
  actions: readonly HunkActionKind[];
  isLocked: boolean;
  run: (kind: HunkActionKind, index: number) => void;
}

/** Shows buttons above each change of the new text. */
export function hunkBarsExtension({ changes, actions, isLocked, run }: HunkBarOptions): Extension {
  if (actions.length === 0) return [];
  const field = StateField.define<DecorationSet>({
    // `bars` is assigned further down. That works because `create` is called later, when an editor
    // state is made.
    create: ({ doc }) => bars(doc, isLocked),
    update(shown, { effects, newDoc }) {
      const change = effects.find((effect) => effect.is(setLocked));
      // The second check gives `value` its type. Without a lock effect the set is returned as it
      // is, so its positions rely on a text that does not change.
      return change?.is(setLocked) ? bars(newDoc, change.value) : shown;
    },
    provide: (self) => EditorView.decorations.from(self),
  });
  // The final `true` lets CodeMirror sort the ranges.
  const bars = (doc: EditorView["state"]["doc"], locked: boolean) =>
    Decoration.set(
      changes.map(({ fromB, toB }, index) => {
        const widget = new HunkBar(index, actions, locked, run);
        // If lines were only removed, the line below is unchanged and has to stay next to its counterpart in the old
        // text. So the buttons belong to the line above.
        const isBelow = fromB === toB && fromB > 0;
        if (isBelow) return Decoration.widget({ widget, block: true, side: 1 }).range(doc.line(fromB).to);
        const { from } = doc.line(Math.min(fromB + 1, doc.lines));
        return Decoration.widget({ widget, block: true, side: -1 }).range(from);
      }),
      true,
    );
  return [field, look];
}

class HunkBar extends WidgetType {
  constructor(
    private readonly index: number,
    private readonly actions: readonly HunkActionKind[],
    private readonly isLocked: boolean,
    private readonly run: HunkBarOptions["run"],
  ) {
    super();
  }

  /**
   * `run` is not compared, because the bars of one field share it. A different lock makes the
   * widgets unequal, so the buttons are drawn again with the new state.
   */
  override eq({ index, isLocked, actions }: HunkBar): boolean {
    return index === this.index && isLocked === this.isLocked && actions === this.actions;
  }

  /**
   * Keeps the editor from handling events inside the bar, so a click on a button does not move the
   * selection.
   */
  override ignoreEvent(): boolean {
    return true;
  }

  toDOM(): HTMLElement {
    const bar = document.createElement("div");
    bar.className = "cm-hunk-actions";
    // `focusHunk` finds the bar of a change by this attribute.
    bar.dataset.hunk = String(this.index);
    for (const kind of this.actions) {
      const { label, title } = texts[kind];
      const button = widgetButton(label, title, () => this.run(kind, this.index), kind === "discard");
      button.disabled = this.isLocked;
      bar.append(button);
    }
    return bar;
  }
}

/**
 * Lets the code that levels both texts tell these blocks from other widgets while the class stays
 * private.
 */
export function isHunkBar(widget: unknown): boolean {
  return widget instanceof HunkBar;
}

const look = EditorView.baseTheme({
  ".cm-hunk-actions": {
    display: "flex",
    gap: "0.25rem",
    padding: "0.125rem 0.375rem",
    fontFamily: "var(--font-sans)",
  },
  ".cm-hunk-actions button": {
    font: "500 0.75rem var(--font-sans)",
    minHeight: "1.5rem",
    padding: "0.0625rem 0.5rem",
    borderRadius: "var(--radius-control)",
    border: "1px solid var(--color-hairline-strong)",
    backgroundColor: "var(--color-surface-1)",
    color: "var(--text-color-accent)",
  },
  ".cm-hunk-actions button[data-danger]": { color: "var(--text-color-blocked)" },
  ".cm-hunk-actions button:disabled": { opacity: "0.5" },
});
