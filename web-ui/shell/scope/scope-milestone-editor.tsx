/*
 * Shows one milestone with its date range, and below it the item rows that the parent passes as
 * children. Date changes go straight into the shared review, while a new item's title is handed to
 * the parent, which adds it. The parent also decides whether the field for a new item is open. The
 * field holds its text itself until Enter hands it over.
 */
import { type ReactNode, useState } from "react";
import type { ScopeDocument, ScopeMilestone } from "../../../common/records/scope.js";
import { Button } from "../../kit/button.js";
import { DateInput } from "../../kit/date-input.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { editReview, type ReviewState } from "./scope-work.js";

interface ScopeMilestoneEditorProps {
  review: ReviewState;
  milestone: ScopeMilestone;
  /**
   * Held by the parent, so that it can open the field from elsewhere and keep it to one milestone
   * at a time.
   */
  isAdding: boolean;
  /**
   * Called with this milestone's id to open the field, and with null to close it.
   */
  onAdding: (milestoneId: string | null) => void;
  onAdd: (milestoneId: string, title: string) => void;
  onFocusReference: (reference: string) => void;
  /** The milestone's items. */
  children: ReactNode;
}

/** A milestone with its dates, its items and a field for a new item. */
export function ScopeMilestoneEditor(props: ScopeMilestoneEditorProps) {
  const { review, milestone, isAdding, onAdding, onAdd, onFocusReference, children } = props;
  const { id, name, start, due, startWeek, endWeek, manualDates, sourceRef } = milestone;
  // Gets just the date that was changed, so the other one stays as it is in the current document.
  // Changing a date merges no items, hence the empty list.
  const changeDates = (dates: Partial<Pick<ScopeMilestone, "start" | "due">>) =>
    editReview(review, (doc) => ({ doc: withDates(doc, id, dates), merges: [] }));
  const focusReference = () => onFocusReference(sourceRef);
  return (
    <section
      aria-label={name}
      className="flex flex-col rounded-card border border-hairline bg-surface-1 px-4 py-3"
    >
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 pb-3">
        <h3 className="min-w-0 flex-1 basis-56">
          <button
            type="button"
            onPointerEnter={focusReference}
            onFocus={focusReference}
            onClick={focusReference}
            className="max-w-full text-left font-semibold wrap-anywhere"
          >
            {name}
          </button>
          <span className="block text-label text-faint wrap-anywhere">
            {(startWeek !== null || endWeek !== null) && !start && !due
              ? `weeks ${startWeek ?? "?"} to ${endWeek ?? "?"} · `
              : ""}
            {sourceRef}
          </span>
        </h3>
        <div className="flex min-w-0 items-center gap-2">
          {manualDates && (
            <span title="Dates set by hand" className="text-muted">
              <Icon name="edit" />
            </span>
          )}
          <DateInput
            label={`Start of ${name}`}
            value={start}
            onChange={(date) => changeDates({ start: date })}
          />
          <span aria-hidden="true" className="text-faint">
            –
          </span>
          <DateInput
            label={`Due date of ${name}`}
            value={due}
            onChange={(date) => changeDates({ due: date })}
          />
        </div>
      </div>
      <ul>{children}</ul>
      <div className="border-t border-hairline pt-2">
        {isAdding ? (
          <NewItem onAdd={(title) => onAdd(id, title)} onClose={() => onAdding(null)} />
        ) : (
          <Button type="button" variant="ghost" size="sm" onClick={() => onAdding(id)}>
            + Add item
          </Button>
        )}
      </div>
    </section>
  );
}

/**
 * Returns a new document and leaves the given one untouched, since the review compares its
 * document with the one it started from. Clearing a date counts as setting it by hand too: with {
 * due: null }, the start stays, the due date becomes null and manualDates becomes true.
 */
function withDates(doc: ScopeDocument, id: string, dates: Partial<ScopeMilestone>): ScopeDocument {
  // The other milestones stay the same objects. An id that matches none changes no milestone.
  const milestones = doc.milestones.map((entry) =>
    entry.id === id ? { ...entry, ...dates, manualDates: true } : entry,
  );
  return { ...doc, milestones };
}

/**
 * The title lives here and not in the review, so an unfinished one is never saved. Closing removes
 * the component, and the next time the field opens it is empty.
 */
function NewItem({ onAdd, onClose }: { onAdd: (title: string) => void; onClose: () => void }) {
  const [title, setTitle] = useState("");
  return (
    <Input
      autoFocus
      aria-label="Title of the new item"
      placeholder="Item title"
      value={title}
      onChange={(event) => setTitle(event.target.value)}
      onKeyDown={(event) => {
        // Enter on a blank title does nothing and leaves the field open. Otherwise the title is
        // handed over as typed, with any spaces around it.
        if (event.key === "Enter" && title.trim()) {
          onAdd(title);
          onClose();
        }
        if (event.key === "Escape") {
          // Otherwise Escape would also close the screen.
          event.preventDefault();
          // Closes without calling onAdd, so the typed title is dropped.
          onClose();
        }
      }}
    />
  );
}
