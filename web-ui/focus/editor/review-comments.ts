/*
 * Draws comments as blocks under the lines they belong to, and offers a button and shortcuts to
 * comment on a selection. The comments arrive from outside as a state effect, and a state field
 * turns them into widgets that then move along with edits. A second field derives the button's
 * tooltip from the selection. Nothing here changes the list itself: clicks go to the handlers, and
 * the result shows once a new list is sent.
 */
import { type Extension, StateEffect, StateField, type Text } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  EditorView,
  keymap,
  showTooltip,
  type Tooltip,
  WidgetType,
} from "@codemirror/view";
import type { FocusReviewComment } from "../../../common/records/focus-session.js";
import { widgetButton } from "./widget-button.js";

export type ShownComment = Pick<
  FocusReviewComment,
  "id" | "startLine" | "endLine" | "body" | "suggestion" | "status" | "by"
>;

export interface ReviewHandlers {
  /** Adds a comment to the selected lines. */
  onComment: (view: EditorView) => void;
  onEdit: (id: string) => void;
  onDelete: (id: string) => void;
  /** Applies the suggestion to the file. Without this handler, there is no button for it. */
  onApply?: (id: string) => void;
}

/** The comments and handlers for the editor of one file. */
export interface ReviewBundle {
  comments: readonly ShownComment[];
  handlers: ReviewHandlers;
}

/**
 * Carries the complete list, not a difference. An empty list therefore removes all blocks.
 */
const setComments = StateEffect.define<readonly ShownComment[]>();

export function setReviewComments(view: EditorView, comments: readonly ShownComment[]): void {
  view.dispatch({ effects: setComments.of(comments) });
}

/** Shows comments below their lines, and lets the user add new ones. */
export function reviewCommentExtension(handlers: ReviewHandlers): Extension {
  // Returns true so that the key counts as handled and no further binding for it runs.
  const comment = (view: EditorView) => {
    handlers.onComment(view);
    return true;
  };
  const blocks = StateField.define<DecorationSet>({
    create: () => Decoration.none,
    update(shown, { changes, effects, newDoc }) {
      const given = effects.find((effect) => effect.is(setComments));
      // A new list is placed by its line numbers in the text after the transaction. Without one,
      // the blocks only shift with the edits and keep the line numbers in their headings. The
      // second type check is there for TypeScript, which doesn't narrow the result of find.
      return given?.is(setComments) ? blocksOf(newDoc, given.value, handlers) : shown.map(changes);
    },
    provide: (field) => EditorView.decorations.from(field),
  });
  const button = StateField.define<Tooltip | null>({
    create: () => null,
    update(shown, transaction) {
      const { main } = transaction.state.selection;
      if (main.empty) return null;
      // Keeps the same tooltip object while the head stays in place, because a new one has a new
      // create function and would make the editor rebuild the button.
      const isSame = shown && !transaction.docChanged && shown.pos === main.head;
      // The button appears on the side the selection was dragged towards. With the anchor at 40
      // and the head at 10 it's above the head, and the other way round it's below.
      return isSame ? shown : buttonAt(main.head, main.head < main.anchor, comment);
    },
    provide: (field) => showTooltip.from(field),
  });
  // Mod is Cmd on a Mac and Ctrl elsewhere, so the second key adds the Ctrl variant on a Mac.
  const keys = ["Mod-Alt-m", "Ctrl-Alt-m"].map((key) => ({ key, run: comment, preventDefault: true }));
  return [blocks, button, keymap.of(keys), look];
}

function buttonAt(pos: number, above: boolean, comment: (view: EditorView) => boolean): Tooltip {
  return {
    pos,
    above,
    create: (view) => {
      const dom = document.createElement("div");
      dom.className = "cm-review-tooltip";
      dom.append(widgetButton("Comment", "Comment on these lines (Ctrl+Alt+M)", () => comment(view)));
      return { dom };
    },
  };
}

function blocksOf(doc: Text, comments: readonly ShownComment[], handlers: ReviewHandlers): DecorationSet {
  const shown = comments.filter(({ endLine }) => endLine <= doc.lines);
  // The final argument makes CodeMirror sort the widgets, because the comments may come in any
  // order but a decoration set must be ordered by position.
  return Decoration.set(
    shown.map((comment) =>
      Decoration.widget({
        widget: new ReviewCommentWidget(comment, handlers),
        block: true,
        side: 1,
      }).range(doc.line(comment.endLine).to),
    ),
    true,
  );
}

class ReviewCommentWidget extends WidgetType {
  constructor(
    private readonly comment: ShownComment,
    private readonly handlers: ReviewHandlers,
  ) {
    super();
  }

  override eq({ comment }: ReviewCommentWidget): boolean {
    const fields = ["id", "body", "suggestion", "status", "by", "startLine", "endLine"] as const;
    return fields.every((field) => comment[field] === this.comment[field]);
  }

  /**
   * Makes the editor ignore events inside the block, so a click on a button doesn't also move the
   * caret.
   */
  override ignoreEvent(): boolean {
    return true;
  }

  toDOM(): HTMLElement {
    const { id, startLine, endLine, body, suggestion, status, by } = this.comment;
    const { onApply, onEdit, onDelete } = this.handlers;
    const range = endLine > startLine ? `Lines ${startLine}-${endLine}` : `Line ${startLine}`;
    // The frame has padding instead of a margin, because the editor ignores margins when it measures a block. A click
    // below the block would then reach the wrong line.
    const frame = element("div", "cm-review-frame", "");
    const block = document.createElement("div");
    block.className = "cm-review-comment";
    block.setAttribute("role", "note");
    block.setAttribute("aria-label", `Review comment, ${range.toLowerCase()}`);
    if (status === "sent") block.dataset.sent = "true";
    block.append(
      element("div", "cm-review-head", [range, by, status === "sent" && "sent"].filter(Boolean).join(" · ")),
    );
    if (body.trim()) block.append(element("div", "cm-review-body", body));
    // Compares with undefined, because an empty suggestion is still one: it replaces the lines
    // with nothing.
    if (suggestion !== undefined) {
      block.append(element("div", "cm-review-head", "Suggested replacement"));
      block.append(element("pre", "cm-review-suggestion", suggestion));
    }
    const actions = element("div", "cm-review-actions", "");
    if (suggestion !== undefined && onApply) {
      const title = "Put the suggestion in place of these lines";
      actions.append(widgetButton("Apply suggestion", title, () => onApply(id)));
    }
    actions.append(
      widgetButton("Edit", "Change this comment", () => onEdit(id)),
      widgetButton("Delete", "Remove this comment", () => onDelete(id), true),
    );
    block.append(actions);
    frame.append(block);
    return frame;
  }
}

/**
 * Lets other modules recognize these widgets while the class itself stays private.
 */
export function isReviewComment(widget: unknown): boolean {
  return widget instanceof ReviewCommentWidget;
}

/**
 * Sets the text as textContent, so markup in a comment or suggestion appears literally instead of
 * becoming elements.
 */
function element(name: string, className: string, text: string): HTMLElement {
  const made = document.createElement(name);
  made.className = className;
  made.textContent = text;
  return made;
}

/**
 * The data-sent and data-danger selectors depend on attributes of the drawn elements, so both have
 * to change together.
 */
const look = EditorView.baseTheme({
  ".cm-review-tooltip": { padding: "0.25rem" },
  ".cm-review-tooltip button, .cm-review-actions button": {
    font: "500 0.75rem var(--font-sans)",
    color: "var(--text-color-accent)",
    padding: "0.125rem 0.5rem",
    borderRadius: "var(--radius-control)",
  },
  ".cm-review-actions button[data-danger]": { color: "var(--text-color-blocked)" },
  ".cm-review-frame": { padding: "0.25rem 0.75rem" },
  ".cm-review-comment": {
    padding: "0.5rem 0.75rem",
    border: "1px solid var(--color-hairline-strong)",
    borderLeft: "3px solid var(--color-accent)",
    borderRadius: "var(--radius-control)",
    backgroundColor: "var(--color-surface-1)",
    color: "var(--text-color-ink)",
    fontFamily: "var(--font-sans)",
    fontSize: "0.8125rem",
  },
  ".cm-review-comment[data-sent]": { borderLeftColor: "var(--color-done)" },
  ".cm-review-head": { color: "var(--text-color-muted)", fontSize: "0.75rem" },
  ".cm-review-body": { whiteSpace: "pre-wrap", overflowWrap: "anywhere" },
  ".cm-review-suggestion": {
    margin: "0.25rem 0",
    padding: "0.25rem 0.5rem",
    overflowX: "auto",
    fontFamily: "var(--font-mono)",
    backgroundColor: "var(--color-surface-2)",
    borderRadius: "var(--radius-control)",
  },
});
