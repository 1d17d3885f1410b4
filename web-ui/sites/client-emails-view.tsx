/*
 * Shows the queued client e-mails as a list in which at most one is open, with its recipients, an
 * editable subject and a preview. The list reads the queue and holds the id of the open e-mail,
 * while the rows get a flag and callbacks. Sending and dismissing run in functions outside the
 * components, which report back through `onDone`. The open row follows their progress by the work
 * name that both sides build from the e-mail's id.
 */
import { useState } from "react";
import type { ClientEmail } from "../../common/mail/client-email.js";
import { Button } from "../kit/button.js";
import { counted } from "../kit/counted.js";
import { Field } from "../kit/field.js";
import { lockDownHtml } from "../kit/html-preview.js";
import { Icon } from "../kit/icon.js";
import { Input } from "../kit/input.js";
import { Spinner } from "../kit/loading.js";
import { rpc } from "../kit/rpc.js";
import { ScreenColumn } from "../kit/screen-column.js";
import { dayText } from "../shell/dates.js";
import { type FeatureGate, useFeatureGate } from "../shell/feature-gate.js";
import { useClientNames } from "../shell/publish/use-client-options.js";
import { ReadState } from "../shell/read-state.js";
import { useIsUnderWay } from "../shell/under-way.js";
import { useTypedText } from "../shell/unsent-text.js";
import { dismissEmail, recipientsOf, sendEmail, unsentSubjectKey, workName } from "./client-emails.js";

/** Lists the e-mails that tell clients about new versions. They wait here until the user sends them. */
export function ClientEmailsView() {
  const queue = rpc.notify.queue.useQuery({ status: "queued" });
  // A reason from the gate appears above the list, but the gate holds back only the Send button.
  // Dismissing works without the feature.
  const gate = useFeatureGate("email");
  // Looked up by the client's slug. A client that isn't in the map is listed under its slug.
  const clients = useClientNames();
  // One id for the whole list, instead of a flag in each row, is what keeps a second e-mail from
  // being open. A send can finish long after it was started, so `onDone` clears the id only if it
  // is still that e-mail's. Another one that the user has opened meanwhile stays open.
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <ScreenColumn width="reading">
      {gate.reason && (
        <p className="rounded-control border border-warn/40 bg-warn/14 px-3 py-2 text-warn-badge">
          Sending email: {gate.reason}
        </p>
      )}
      <ReadState
        query={queue}
        waiting="Loading…"
        failure={(sentence) => `Could not load the email queue. ${sentence}`}
      >
        {(emails) =>
          emails.length === 0 ? (
            <p className="text-muted">
              Nothing waiting. An email is composed here when you publish a version for a client whose
              reviewers left an email address.
            </p>
          ) : (
            emails.map((email) => (
              <QueuedEmail
                key={email.id}
                email={email}
                client={clients.get(email.client_slug) ?? email.client_slug}
                gate={gate}
                isOpen={email.id === openId}
                onToggle={() => setOpenId(email.id === openId ? null : email.id)}
                onDone={() => setOpenId((now) => (now === email.id ? null : now))}
              />
            ))
          )
        }
      </ReadState>
    </ScreenColumn>
  );
}

interface QueuedEmailProps {
  email: ClientEmail;
  /** The client's name. */
  client: string;
  gate: FeatureGate;
  isOpen: boolean;
  onToggle: () => void;
  /** Called when the e-mail was sent or dismissed, or when sending it to some recipients failed. */
  onDone: () => void;
}

/**
 * The heading is always there, but the body is mounted only while the row is open, so a long queue
 * doesn't load a preview frame for each e-mail.
 */
function QueuedEmail({ email, client, gate, isOpen, onToggle, onDone }: QueuedEmailProps) {
  // A queued e-mail may have been tried before, and then `error` tells how that went. Without a
  // `from_version`, the line shows a dash in its place, as in "v— → v3".
  const { subject, from_version: from, to_version: to, error, created_at: at } = email;
  // A stored recipient text that isn't a list counts as 0 recipients, so the row still renders.
  const count = recipientsOf(email).length;
  return (
    <section aria-label={subject} className="rounded-card border border-hairline bg-surface-1">
      <button
        type="button"
        data-help="emails#email"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="focus-inset flex w-full items-start gap-3 rounded-card px-4 py-3 text-left hover:bg-surface-2 aria-expanded:rounded-b-none"
      >
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="mt-1 size-3 shrink-0 text-muted" />
        <span className="min-w-0 flex-1">
          <span className="block font-medium wrap-anywhere">{subject}</span>
          <span className="block text-label text-muted wrap-anywhere">
            {`${client} · v${from ?? "—"} → v${to} · ${counted(count, "recipient")}`}
          </span>
          {error && (
            <span className="block text-label text-warn wrap-anywhere">{`Last attempt: ${error}`}</span>
          )}
        </span>
        <span className="digits shrink-0 text-label text-faint">{dayText(at)}</span>
      </button>
      {isOpen && <OpenEmail email={email} gate={gate} onDone={onDone} />}
    </section>
  );
}

function OpenEmail({ email, gate, onDone }: Pick<QueuedEmailProps, "email" | "gate" | "onDone">) {
  // The body's HTML reaches the screen only through `lockDownHtml` and the frame's `srcDoc`, so
  // its markup and styles stay apart from those of the page.
  const { id, subject, body_html: html } = email;
  // The key contains the e-mail's id, so each e-mail has its own draft, which is dropped once a
  // send or dismissal returns without throwing. If the draft is blank, the button sends the
  // e-mail's own subject instead. Any other draft goes out exactly as typed, including spaces at
  // its ends.
  const [typed, type] = useTypedText(unsentSubjectKey(id), subject);
  // Read from the shared record of running work and not from local state, so a row that was closed
  // during a send still shows it when opened again.
  const isSending = useIsUnderWay(workName("send", id));
  const isDismissing = useIsUnderWay(workName("dismiss", id));
  // Sending and dismissing are tracked under different names, so each button has to look at both.
  // Otherwise the user could dismiss an e-mail while it is being sent.
  const isBusy = isSending || isDismissing;
  const recipients = recipientsOf(email);
  return (
    <div className="flex flex-col gap-4 border-t border-hairline px-4 py-4">
      <div>
        <p className="text-label font-medium text-muted">To</p>
        <p className="wrap-anywhere">{recipients.join(", ")}</p>
      </div>
      <Field label="Subject">
        <Input value={typed} onChange={({ target }) => type(target.value)} />
      </Field>
      <div>
        <p className="mb-1.5 text-label font-medium text-muted">Preview</p>
        <iframe
          title={`Preview of ${subject}`}
          sandbox=""
          srcDoc={lockDownHtml(html)}
          className="h-96 w-full rounded-control border border-hairline bg-paper"
        />
      </div>
      <div data-help="emails#send" className="flex justify-end gap-2">
        <Button type="button" variant="ghost" disabled={isBusy} onClick={() => void dismissEmail(id, onDone)}>
          {isDismissing && <Spinner />}
          Dismiss
        </Button>
        <Button
          type="button"
          variant="primary"
          disabled={isBusy}
          obstacle={gate.on ? null : gate.reason}
          onClick={() => void sendEmail(id, typed.trim() ? typed : subject, onDone)}
        >
          {isSending && <Spinner />}
          {isSending ? "Sending…" : `Send to ${recipients.length}`}
        </Button>
      </div>
    </div>
  );
}
