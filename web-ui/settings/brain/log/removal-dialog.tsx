/*
 * Shows the confirmation for removing or erasing entries and, when some of them stayed, turns the
 * same dialog into a retry. It keeps no state of its own: progress, error and leftovers come in
 * through `removal`, and the buttons only call back to the owner. `Stayed` sorts the leftovers
 * into entries that failed and entries whose result is unknown, and `EntryList` prints each group.
 */
import type { ReactNode } from "react";
import { Button } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import { Modal } from "../../../kit/modal.js";
import type { EntryRemoval, StayedEntry } from "./use-entry-removal.js";

interface RemovalDialogProps {
  title: string;
  removal: EntryRemoval;
  isErase: boolean;
  /**
   * Holds back the first attempt only. A retry can be sent without it, because the form that the
   * user filled in is no longer shown.
   */
  isReady: boolean;
  /**
   * Removes all entries if `ids` is null. When the user tries again, `ids` has only the entries that couldn't be
   * removed.
   */
  onSend: (ids: readonly string[] | null) => void;
  onClose: () => void;
  children: ReactNode;
}

/**
 * Asks the user to confirm the removal. If some entries couldn't be removed, lists them and lets the user try again.
 */
export function RemovalDialog(props: RemovalDialogProps) {
  const { title, removal, isErase, isReady, onSend, onClose, children } = props;
  const { busy, error, stayed } = removal;
  // Leftovers exist only after an attempt, so they alone decide the mode: the result replaces the
  // form, Cancel becomes Close, and the danger button sends just the ids that stayed.
  const isRetry = stayed.length > 0;
  return (
    <Modal
      open
      title={title}
      isBusy={busy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={busy} onClick={onClose}>
            {isRetry ? "Close" : "Cancel"}
          </Button>
          <Button
            type="button"
            variant="danger"
            disabled={busy || (!isRetry && !isReady)}
            onClick={() => onSend(isRetry ? stayed.map(({ id }) => id) : null)}
          >
            {isRetry ? "Try again" : isErase ? "Erase" : "Remove"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        {isRetry ? <Stayed removal={removal} isErase={isErase} /> : children}
        <Failure>{error}</Failure>
      </div>
    </Modal>
  );
}

function Stayed({ removal: { stayed, gone }, isErase }: { removal: EntryRemoval; isErase: boolean }) {
  const done = isErase ? "erased" : "removed";
  // Entries with an unknown result are kept apart because they may be gone already, so calling
  // them failed could be false.
  const known = stayed.filter(({ unknown }) => !unknown);
  // The errors of this group are printed once per distinct text. Three entries with the same error
  // give one paragraph, which also keeps the React keys unique.
  const unknown = stayed.filter((entry) => entry.unknown);
  return (
    <div role="alert" className="flex flex-col gap-3">
      {gone.length > 0 && (
        <p>{gone.length === 1 ? `1 entry is ${done}.` : `${gone.length} entries are ${done}.`}</p>
      )}
      {known.length > 0 && (
        <EntryList
          head={
            known.length === 1
              ? "This did not work for this entry:"
              : `This did not work for these ${known.length} entries:`
          }
          entries={known}
          hasErrors
        />
      )}
      {unknown.length > 0 && (
        <>
          <EntryList
            head={
              unknown.length === 1
                ? `It is not known if this entry is ${done}:`
                : `It is not known if these ${unknown.length} entries are ${done}:`
            }
            entries={unknown}
          />
          {[...new Set(unknown.map(({ error }) => error))].map((error) => (
            <p key={error} className="text-blocked">
              {error}
            </p>
          ))}
        </>
      )}
    </div>
  );
}

interface EntryListProps {
  head: string;
  entries: readonly StayedEntry[];
  /**
   * Prints each entry's own error behind its title. The unknown group leaves it off, because its
   * errors follow below the list.
   */
  hasErrors?: boolean;
}

function EntryList({ head, entries, hasErrors = false }: EntryListProps) {
  return (
    <div>
      <p>{head}</p>
      <ul className="max-h-60 list-disc overflow-y-auto pt-1 pl-5">
        {entries.map(({ id, title, error }) => (
          <li key={id} className="wrap-anywhere">
            {title}
            {hasErrors && <span className="text-blocked"> {error}</span>}
          </li>
        ))}
      </ul>
    </div>
  );
}
