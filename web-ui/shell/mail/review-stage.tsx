import { useEffect, useRef } from "react";
import type { EmailDraft } from "../../../common/mail/email-draft.js";
import { Field } from "../../kit/field.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { Input, Textarea } from "../../kit/input.js";
import { ErrorBanner } from "./error-banner.js";
import { withBody } from "./mail-workflow.js";
import { StrangerNotes } from "./stranger-notes.js";

interface ReviewStageProps {
  /**
   * Whether the user is waiting for the draft. Its text then takes the focus, unless they are using another control.
   */
  isAwaited: boolean;
  draft: EmailDraft;
  /** The ids of the projects whose knowledge the agent got. */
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
        {/* A plain text field, because browsers rewrite names and umlauts in an address field. */}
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
