/*
 * Asks the user to confirm the removal of the selected entries, with one optional reason for all
 * of them. The hook's `removal` object does the sending and is shared with RemovalDialog, which
 * shows the question. Closing after some entries have gone counts as done and passes on the result
 * text. Closing before that only cancels.
 */
import { useState } from "react";
import type { BrainLogEntry } from "../../../../common/records/brain-log.js";
import { counted } from "../../../kit/counted.js";
import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { RemovalDialog } from "./removal-dialog.js";
import { useEntryRemoval } from "./use-entry-removal.js";

export type SelectedEntry = Pick<BrainLogEntry, "id" | "title" | "scope">;

interface BulkRemoveDialogProps {
  entries: readonly SelectedEntry[];
  onClose: () => void;
  onGone: (ids: string[]) => void;
  onDone: (text: string) => void;
}

export function BulkRemoveDialog({ entries: given, onClose, onGone, onDone }: BulkRemoveDialogProps) {
  // Keep the entries from the start, because removed ones disappear from `given`.
  const [entries] = useState(given);
  const [reason, setReason] = useState("");
  // Falls back to the id for an entry that is not in the kept list.
  const titleOf = (id: string) => entries.find((entry) => entry.id === id)?.title ?? id;
  const removal = useEntryRemoval({ titleOf, onGone, onDone });
  const isOne = entries.length === 1;
  return (
    <RemovalDialog
      title={`Remove ${counted(entries.length, "entry", "entries")}?`}
      removal={removal}
      isErase={false}
      isReady
      onSend={(stayed) => {
        // When `stayed` is given, only those ids are sent, so entries that already went are not
        // sent again. Otherwise all entries go. A reason of only spaces is sent as undefined.
        const ids = stayed ? [...stayed] : entries.map(({ id }) => id);
        void removal.send([{ ids, reason: reason.trim() || undefined }], false);
      }}
      onClose={() => (removal.gone.length > 0 ? onDone(removal.doneText) : onClose())}
    >
      <p>
        {isOne
          ? "It leaves the brain now. Copies of it are blocked for "
          : "They leave the brain now. Copies of them are blocked for "}
        {reachOf(entries)}
      </p>
      <ul className="max-h-60 list-disc overflow-y-auto pl-5">
        {entries.map(({ id, title }) => (
          <li key={id} className="wrap-anywhere">
            {title}
          </li>
        ))}
      </ul>
      <Field label="Reason (optional)">
        <Input maxLength={500} value={reason} onChange={(event) => setReason(event.target.value)} />
      </Field>
    </RemovalDialog>
  );
}

/**
 * Finishes the sentence about where copies are blocked. With three entries of which one has the
 * scope "org", `wide` is 1, so the plural client text comes first and the organization-wide
 * sentence follows. With three of three, the organization text stands alone.
 */
function reachOf(entries: readonly SelectedEntry[]): string {
  const wide = entries.filter(({ scope }) => scope === "org").length;
  if (wide === entries.length) return "the whole organization.";
  const clients =
    entries.length === 1
      ? "its client and the projects of that client."
      : "their clients and the projects of those clients.";
  return wide > 0
    ? `${clients} Copies of an organization-wide entry are blocked for the whole organization.`
    : clients;
}
