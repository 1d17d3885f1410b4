import { useEffect, useRef } from "react";
import type { EmailDraft } from "../../../common/mail/email-draft.js";
import { Field } from "../../kit/field.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { Input, Textarea } from "../../kit/input.js";
import { ErrorBanner } from "./error-banner.js";
import { withBody } from "./mail-workflow.js";
import { StrangerNotes } from "./stranger-notes.js";

interface ReviewStageProps {
  /** Somebody waits for it, and goes on in the text unless they are at another control. */
  isAwaited: boolean;
  draft: EmailDraft;
  /** Ids of the projects whose knowledge it was written with. */
  knowledge: readonly string[];
  error: string | null;
  onChange: (draft: EmailDraft) => void;
}

export function ReviewStage({ isAwaited, draft, knowledge, error, onChange: change }: ReviewStageProps) {
  const body = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    const { activeElement } = document;
    if (isAwaited && (isFocusFree() || activeElement?.contains(body.current))) body.current?.focus();
  }, [isAwaited]);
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
          ref={body}
          rows={16}
          value={draft.body}
          onChange={({ target }) => change(withBody(draft, target.value))}
        />
      </Field>
    </div>
  );
}
