import type { EmailDraft } from "../../../common/mail/email-draft.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { ErrorBanner } from "./error-banner.js";
import { withBody } from "./mail-workflow.js";
import { StrangerNotes } from "./stranger-notes.js";

interface ReviewStageProps {
  draft: EmailDraft;
  /** Ids of the projects whose knowledge it was written with. */
  knowledge: readonly string[];
  error: string | null;
  onChange: (draft: EmailDraft) => void;
}

export function ReviewStage({ draft, knowledge, error, onChange: change }: ReviewStageProps) {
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
      <StrangerNotes to={draft.to} projects={knowledge} />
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
