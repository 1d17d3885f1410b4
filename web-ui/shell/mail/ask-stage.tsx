import { toneOptions } from "../../../common/mail/email-tones.js";
import { Field } from "../../kit/field.js";
import { Textarea } from "../../kit/input.js";
import { optionsOf, Select } from "../../kit/select.js";
import { EnhancePromptButton } from "../enhance-prompt-button.js";
import { useKeptState } from "../kept-state.js";
import { AnsweredMail } from "./answered-mail.js";
import { ErrorBanner } from "./error-banner.js";
import type { KeptMail, MailWorkflow } from "./mail-workflow.js";
import { splitRecipients } from "./recipients.js";
import { RecipientsInput } from "./recipients-input.js";

interface AskStageProps {
  mail: KeptMail;
  mode: MailWorkflow["mode"];
  wasOpenedWithThread: boolean;
}

/** What the agent is to write, to whom, and how. */
export function AskStage({ mail, mode, wasOpenedWithThread }: AskStageProps) {
  const { recipients, instruction, tone, error } = useKeptState(mail, (now) => now);
  const setInstruction = (text: string) => mail.change({ instruction: text });
  return (
    <div className="flex flex-col gap-4">
      <ErrorBanner text={error} />
      {mode === "compose" ? (
        <Field label="To">
          <RecipientsInput
            value={splitRecipients(recipients)}
            onChange={(addresses) => mail.change({ recipients: addresses.join(", ") })}
          />
        </Field>
      ) : (
        <AnsweredMail mail={mail} wasOpenedWithThread={wasOpenedWithThread} />
      )}
      <div className="flex flex-col gap-1.5">
        <Field label="What should the email say?">
          <Textarea
            rows={5}
            value={instruction}
            placeholder="e.g. Follow up on the proposal we sent last week and ask for a decision timeline."
            onChange={({ target }) => setInstruction(target.value)}
          />
        </Field>
        <div className="flex justify-end gap-2">
          <EnhancePromptButton kind="email" value={instruction} onChange={setInstruction} />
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
