/*
 * Shows the form for a mail's request: the recipients or the answered mail, the instruction and
 * the tone. It keeps no field values itself: edits go out through `mail.change` and come back in
 * `mail.value`. What the user wrote for an earlier mail of the same thread is offered as links. An
 * earlier instruction is copied into this form, while an earlier draft replaces the whole mail
 * through `onOpen`.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { toneOptions } from "../../../common/mail/email-tones.js";
import { Field } from "../../kit/field.js";
import type { Draft } from "../../kit/forms/use-draft.js";
import { Textarea } from "../../kit/input.js";
import { LinkButton } from "../../kit/link-button.js";
import { optionsOf, Select } from "../../kit/select.js";
import { EnhancePromptButton } from "../enhance-prompt-button.js";
import { AnsweredMail } from "./answered-mail.js";
import { ErrorBanner } from "./error-banner.js";
import {
  earlierDraft,
  earlierRequest,
  type MailFields,
  type MailMode,
  type MailToBegin,
  requestField,
} from "./mail-workflow.js";
import { splitRecipients } from "./recipients.js";
import { RecipientsInput } from "./recipients-input.js";

interface AskStageProps {
  mailKey: string;
  mail: Draft<MailFields>;
  mode: MailMode;
  error: string | null;
  wasOpenedWithThread: boolean;
  /** Opens another mail instead of this one. */
  onOpen: (mail: MailToBegin) => void;
}

/** Asks what the agent should write, to whom and in which tone. */
export function AskStage({ mailKey, mail, mode, error, wasOpenedWithThread, onOpen }: AskStageProps) {
  // `recipients` is a single string. It is split into a list for the input and joined with ", "
  // again on each change.
  const { recipients, instruction, tone, thread } = mail.value;
  // Shared by the text field, the link to the earlier request and the button that enhances the
  // prompt.
  const setInstruction = (text: string) => mail.change({ instruction: text });
  // Both lookups return null without a thread and leave out this mail's own `mailKey`, so a new
  // mail offers neither link.
  const earlier = earlierRequest(mailKey, thread);
  const drafted = earlierDraft(mailKey, thread);
  const request = useRef<HTMLTextAreaElement>(null);
  // Decided once, when the form first shows. If it were computed on each render, adding the first
  // recipient would turn it to false, and the effect below would move the focus to the request in
  // the middle of typing.
  const [startsWithRecipients] = useState(mode === "compose" && recipients === "");
  useLayoutEffect(() => {
    const field = request.current;
    // The recipients take the focus themselves, through `takesFocus`.
    if (startsWithRecipients || !field) return;
    field.focus({ preventScroll: true });
    // Puts the cursor behind the text that is already there, so that the user can continue it.
    field.setSelectionRange(field.value.length, field.value.length);
  }, [startsWithRecipients]);
  return (
    <div className="flex flex-col gap-4">
      <ErrorBanner text={error} />
      {drafted && (
        <LinkButton className="self-start" onClick={() => onOpen(drafted)}>
          Open your draft for an earlier mail
        </LinkButton>
      )}
      {mode === "compose" ? (
        <Field label="To">
          <RecipientsInput
            takesFocus={startsWithRecipients}
            value={splitRecipients(recipients)}
            onChange={(addresses) => mail.change({ recipients: addresses.join(", ") })}
          />
        </Field>
      ) : (
        <AnsweredMail mailKey={mailKey} mail={mail} wasOpenedWithThread={wasOpenedWithThread} />
      )}
      <div className="flex flex-col gap-1.5">
        <Field label="What should the email say?">
          <Textarea
            ref={request}
            rows={5}
            value={instruction}
            placeholder="e.g. Follow up on the proposal we sent last week and ask for a decision timeline."
            onChange={({ target }) => setInstruction(target.value)}
          />
        </Field>
        <div className="flex items-center justify-end gap-2">
          {earlier !== null && earlier !== instruction && (
            <LinkButton className="mr-auto" onClick={() => setInstruction(earlier)}>
              Use what you wrote for an earlier mail
            </LinkButton>
          )}
          <EnhancePromptButton
            field={requestField(mailKey)}
            kind="email"
            value={instruction}
            onChange={setInstruction}
          />
        </div>
      </div>
      <Field label="Tone">
        <Select value={tone} onChange={({ target }) => mail.change({ tone: target.value })}>
          {optionsOf(toneOptions(tone).map((value) => ({ value, label: value })))}
        </Select>
      </Field>
    </div>
  );
}
