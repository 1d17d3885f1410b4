/*
 * Shows unread mails in one of two modes: in "latest" each row offers a reply, and in "sender" the
 * rows become cards. All state and actions come from useMailImport, whose result is passed down as
 * `mail` to the search row and the footer, so these parts hold no state of their own. The user
 * fetches rows, edits or excludes them, and then starts the import from the footer. During the
 * import `step` goes from "creating" to "labeling", which locks the form and changes the button's
 * text.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { Pills } from "../../kit/pills.js";
import { Select } from "../../kit/select.js";
import { RepoPicker } from "../../shell/cards/repo-picker.js";
import { ErrorBox } from "./error-box.js";
import { MailRow } from "./mail-row.js";
import { createLabel, type MailRow as Row } from "./mail-rows.js";
import { type MailImportState, useMailImport } from "./use-mail-import.js";

/**
 * The keys are the values of `mode` that the rest of the dialog compares with, and the texts are
 * what the pills show.
 */
const MODES = { latest: "Latest unread", sender: "By sender" } as const;
const MAXIMA = [5, 10, 25, 50];

export interface FromEmailDialogProps {
  slug: string;
  onClose: () => void;
  /** Called with the number of cards that were created. */
  onCompleted: (count: number) => void;
}

/** Turns unread mails into cards, or has an agent draft the replies. */
export function FromEmailDialog(props: FromEmailDialogProps) {
  // The hook gets all the props, including `onClose` and `onCompleted`. This component calls
  // neither itself: closing the modal and the Cancel button both go through `mail.cancel`, so the
  // hook can stop a running import.
  const mail = useMailImport(props);
  const { mode, rows, error, isEmpty, isFetching, step } = mail;
  // `step` is null except during an import. The footer lies outside the disabled fieldset, so
  // Cancel stays usable while cards are being created.
  const isImporting = step !== null;
  const isLatest = mode === "latest";
  // `nothing` is shown once a fetch has found no mails, `waiting` before there is a result. Both
  // give way to rows, the spinner or an error.
  const nothing = isLatest ? "No unread messages." : "No unread messages match that sender.";
  const waiting = isLatest ? "Loading your latest unread messages…" : SENDER_HINT;
  return (
    <Modal open size="lg" title="From Email" onClose={mail.cancel} footer={<Footer mail={mail} />}>
      {/* Disabled during the import, because changes would no longer count. */}
      <fieldset disabled={isImporting} className="flex min-w-0 flex-col gap-4">
        <p className="text-muted">
          Import unread Gmail messages from a sender as draft cards, read directly from your connected Gmail
          account.
        </p>
        <div className="flex flex-wrap items-center justify-between gap-2">
          <Pills label="Mode:" options={MODES} value={mode} onChange={mail.chooseMode} />
          {mode === "latest" && (
            <Button type="button" size="sm" disabled={isFetching} onClick={mail.fetch}>
              {isFetching ? "Loading…" : "Refresh"}
            </Button>
          )}
        </div>
        {mode === "sender" && <SenderSearch mail={mail} />}
        {rows.length > 0 && <RepoPicker slug={props.slug} value={mail.repos} onChange={mail.setRepos} />}
        {error && <ErrorBox text={error} />}
        {isFetching && (
          <p className="flex items-center gap-2 text-muted">
            <Spinner /> Asking Claude to read your inbox…
          </p>
        )}
        {rows.length === 0 && !isFetching && !error && (
          <p className="text-muted">{isEmpty ? nothing : waiting}</p>
        )}
        {rows.length > 0 && (
          <ul className="flex flex-col gap-3">
            {rows.map((row) => (
              <MailRow
                key={row.email.messageId}
                row={row}
                slug={props.slug}
                onChange={mail.changeRow}
                reply={
                  mode === "latest"
                    ? { isBusy: mail.isReplying, onReply: () => void mail.reply(row) }
                    : undefined
                }
              />
            ))}
          </ul>
        )}
      </fieldset>
    </Modal>
  );
}

/**
 * Declared below the component that uses it, which works because it is read while rendering, after
 * the whole module has been evaluated.
 */
const SENDER_HINT = "Type a sender and hit Fetch. Each unread thread will appear here as an editable draft.";

/**
 * Shown in sender mode only. The maximum is a number in the state but a string in the select, so
 * it is converted in both directions: 25 becomes "25" and is turned back with Number.
 */
function SenderSearch({ mail }: { mail: MailImportState }) {
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Input
        autoFocus
        value={mail.sender}
        placeholder="ann@example.com or @example.com"
        aria-label="Sender"
        onChange={(event) => mail.typeSender(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing text, Enter confirms the composition, so it must
          // not start a fetch with a half-typed sender.
          if (event.key === "Enter" && !event.nativeEvent.isComposing) mail.fetch();
        }}
        className="w-auto! flex-1 basis-56"
      />
      <span className="w-28">
        <Select
          aria-label="Maximum"
          value={String(mail.maximum)}
          onChange={(event) => mail.setMaximum(Number(event.target.value))}
        >
          {MAXIMA.map((count) => (
            <option key={count} value={String(count)}>
              {`${count} max`}
            </option>
          ))}
        </Select>
      </span>
      <Button type="button" disabled={mail.isFetching} onClick={mail.fetch}>
        {mail.isFetching ? "Searching…" : "Fetch"}
      </Button>
    </div>
  );
}

/**
 * Only sender mode has a create button and the label note, because the rows of the latest mails
 * are for replies. The button needs at least one row and is disabled while a step runs, which
 * prevents a second import alongside the first.
 */
function Footer({ mail }: { mail: MailImportState }) {
  const { mode, rows, step } = mail;
  return (
    <div className="flex flex-1 flex-wrap items-center justify-end gap-2">
      <UnsavedMark draft={mail.edits} />
      {mode === "sender" && rows.length > 0 && <LabelNote rows={rows} />}
      <Button type="button" variant="ghost" onClick={mail.cancel}>
        Cancel
      </Button>
      {mode === "sender" && (
        <Button
          type="button"
          variant="primary"
          disabled={rows.length === 0 || step !== null}
          onClick={() => void mail.create()}
        >
          {step === "creating" ? "Creating…" : step === "labeling" ? "Labeling…" : createLabel(rows)}
        </Button>
      )}
    </div>
  );
}

function LabelNote({ rows }: { rows: readonly Row[] }) {
  // Excluded rows still count towards the total, since skipped mails are labeled too. With 5 rows
  // of which 3 are included, the note says "3 kept, 2 skipped" and "All 5 threads".
  const kept = rows.filter(({ isIncluded }) => isIncluded).length;
  return (
    <p className="mr-auto min-w-0 flex-1 basis-64 text-label text-faint">
      {`${kept} kept, ${rows.length - kept} skipped · All ${counted(rows.length, "thread")} get the `}
      <code className="font-mono text-muted">Plenara/Imported</code>
      {" label (skipped ones too, so they don't come back next time)"}
    </p>
  );
}
