/*
 * Edits one item of the scope in place: its title, description and source reference, with a tick
 * box for actions on several items. The row keeps no copy of the item. Each keystroke goes through
 * editReview into the shared review, and the new text comes back as a prop. Pointing at the row,
 * or moving the focus into it, reports its reference, so that the document beside it can show the
 * passage.
 */
import { memo } from "react";
import type { ScopeItem } from "../../../common/records/scope.js";
import { type BlockedItem, changeScopeItem } from "../../../common/scope/review.js";
import { findSectionReference } from "../../../common/scope/section-reference.js";
import { Icon } from "../../kit/icon.js";
import { Input, Textarea } from "../../kit/input.js";
import { TickBox } from "../../kit/tick-box.js";
import { shortItemId } from "./labels.js";
import { editReview, type ReviewState } from "./scope-work.js";

interface ScopeItemEditorProps {
  review: ReviewState;
  item: ScopeItem;
  /** The document's text, to check a new reference. Null if it isn't available. */
  text: string | null;
  isSelected: boolean;
  /**
   * What the item is still linked to, shown as a notice below the fields. Undefined shows none.
   */
  links: BlockedItem["links"] | undefined;
  /**
   * Takes the id, so that one function serves all rows. Like onFocusReference, it should stay the
   * same function between renders, because a new one would defeat the memo and render each row
   * again.
   */
  onSelect: (id: string, isSelected: boolean) => void;
  onFocusReference: (reference: string) => void;
}

/** One piece of contracted work. Memoized, so that only the item that the user is editing renders again. */
export const ScopeItemEditor = memo((props: ScopeItemEditorProps) => {
  const { review, item, text, isSelected, links, onSelect, onFocusReference } = props;
  const { id, title, description, sourceRef, sourceVerified } = item;
  // Hands over just the changed fields and applies them to the document that editReview passes in.
  // A memoized row may not have rendered since another item changed, so it must not build on a
  // document it remembers.
  const change = (part: Partial<ScopeItem>) => editReview(review, (doc) => changeScopeItem(doc, id, part));
  // Used in the accessible names of the controls. A title of spaces counts as empty here and gets
  // the fallback, but the item's own title is left as typed.
  const name = title.trim() || "item without a title";
  return (
    <li
      onPointerEnter={() => onFocusReference(sourceRef)}
      onFocus={() => onFocusReference(sourceRef)}
      className="flex gap-3 border-t border-hairline py-3 [contain-intrinsic-size:auto_10rem] [content-visibility:auto]"
    >
      <TickBox
        aria-label={`Select ${name}`}
        checked={isSelected}
        onChange={(event) => onSelect(id, event.target.checked)}
        className="mt-2.5 ml-1"
      />
      <div className="flex min-w-0 flex-1 flex-col gap-1.5 pr-1">
        <div className="flex items-center gap-2">
          <Input
            aria-label={`Title of ${name}`}
            value={title}
            aria-invalid={!title.trim() || undefined}
            onChange={(event) => change({ title: event.target.value })}
            className="font-medium"
          />
          <span title={id} className="shrink-0 font-mono text-label text-faint">
            {shortItemId(id)}
          </span>
        </div>
        <Textarea
          aria-label={`Description of ${name}`}
          rows={2}
          value={description}
          onChange={(event) => change({ description: event.target.value })}
          className="min-h-13!"
        />
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1 text-label">
          <span className="text-muted">Source</span>
          {sourceVerified ? (
            <span title="The document contains this reference" className="text-done">
              <Icon name="check" />
            </span>
          ) : (
            <span
              title="The document text does not back this reference"
              className="flex items-center gap-1 text-warn"
            >
              <Icon name="warning" />
              Reference not found
            </span>
          )}
          <Input
            aria-label={`Source of ${name}`}
            value={sourceRef}
            aria-invalid={!sourceRef.trim() || undefined}
            onChange={({ target: { value } }) => {
              // The row reported its old reference when it got the focus, so the new one has to be
              // reported with each keystroke for the marked passage to follow.
              onFocusReference(value);
              // The reference and its check change in one edit, so that the tick never belongs to
              // an earlier text. When the document's text isn't available, a changed reference
              // counts as not found.
              change({
                sourceRef: value,
                sourceVerified: text !== null && findSectionReference(text, value) !== null,
              });
            }}
            className="h-7 flex-1 basis-48 text-label"
          />
        </div>
        {links && (
          <p className="text-label text-blocked wrap-anywhere">
            Linked to {links.map(({ kind, title: link, ref }) => `${kind} ${link || ref}`).join(", ")}. Merge
            it into another item or keep it.
          </p>
        )}
      </div>
    </li>
  );
});
