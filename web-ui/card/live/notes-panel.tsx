/*
 * Shows a button that unfolds a text field for the card's notes. The button works before the card
 * is loaded, but the field waits for it. The field's text, its error and a clash with another edit
 * come from useCardText, which gets the stored notes and the card's `edits`.
 */
import { useState } from "react";
import { Failure } from "../../kit/failure.js";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { Icon } from "../../kit/icon.js";
import { Textarea } from "../../kit/input.js";
import { useCardText } from "../use-card-text.js";
import type { OpenCard } from "../use-open-card.js";

/** The card's notes, folded away below its terminal. */
export function NotesPanel({ open }: { open: OpenCard }) {
  const [isOpen, setOpen] = useState(false);
  const { card } = open;
  // Counts the stored text in UTF-16 units, spaces and line breaks included, so "ab" and a line
  // break give 3. A card that isn't loaded counts as 0 and reads "(empty)".
  const count = card?.notes?.length ?? 0;
  return (
    <div className="shrink-0 border-t border-hairline bg-surface-1">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="focus-inset flex h-8 w-full items-center gap-1.5 px-3 text-left text-label text-muted transition-colors hover:text-ink"
      >
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3" />
        {" Notes "}
        <span className="text-faint">{count > 0 ? `(${count} chars)` : "(empty)"}</span>
      </button>
      {isOpen && card && <Notes open={open} stored={card.notes ?? ""} />}
    </div>
  );
}

function Notes({ open: { edits }, stored }: { open: OpenCard; stored: string }) {
  const { error, clash, control } = useCardText<HTMLTextAreaElement>(edits, "notes", stored);
  return (
    <div className="px-3 pb-3">
      <Textarea
        {...control}
        rows={4}
        aria-label="Notes"
        aria-invalid={error ? true : undefined}
        placeholder="Add notes about this task..."
        className="block font-mono"
      />
      <Failure className="mt-1.5 text-label">{error}</Failure>
      {clash && <ClashNote label="Notes" {...clash} />}
    </div>
  );
}
