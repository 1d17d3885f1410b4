import type { EmailDraft } from "../../../common/mail/email-draft.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { ErrorBanner } from "./error-banner.js";
import { type KeptMail, withBody } from "./mail-workflow.js";

interface ReviewStageProps {
  mail: KeptMail;
  draft: EmailDraft;
  error: string | null;
}

export function ReviewStage({ mail, draft, error }: ReviewStageProps) {
  const change = (next: EmailDraft) => mail.change({ draft: next });
  return (
    <div className="flex flex-col gap-4">
      <ErrorBanner text={error} />
      <Field label="To">
        {/* As plain text, since a browser's own address field rewrites names and umlauts. */}
        <Input
          inputMode="email"
          autoComplete="off"
          value={draft.to}
          onChange={({ target }) => change({ ...draft, to: target.value })}
        />
      </Field>
      <Field label="Subject">
        <Input value={draft.subject} onChange={({ target }) => change({ ...draft, subject: target.value })} />
      </Field>
      <Field label="Body" hint={draft.bodyHtml ? undefined : "The mail goes out as plain text."}>
        <Textarea
          rows={16}
          value={draft.body}
          onChange={({ target }) => change(withBody(draft, target.value))}
        />
      </Field>
    </div>
  );
}
