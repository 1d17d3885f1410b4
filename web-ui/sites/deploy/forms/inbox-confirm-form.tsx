/*
 * Shows what earlier steps of a run recorded about their test e-mails, and takes the name of
 * whoever saw them arrive. The test code and the forms to test by hand come from the data of the
 * `form-test` step, the inboxes from the recipients in `confirm-forms`. Values of an unexpected
 * type in that data are left out instead of shown. The name is stored as typed under `textKey` and
 * trimmed before it is passed on.
 */
import type { DeployStep } from "../../../../common/deploy/records.js";
import { MAX_SIGN_OFF_TEXT } from "../../../../common/field-limits.js";
import { isObject } from "../../../../common/json.js";
import { Button } from "../../../kit/button.js";
import { CopyButton } from "../../../kit/copy-button.js";
import { Input } from "../../../kit/input.js";
import { type StepFormProps, useStepText } from "./step-form.js";

interface InboxConfirmFormProps extends StepFormProps {
  steps: readonly DeployStep[];
  onConfirm: (confirmedWith: string) => void;
}

/** Asks the user whether the test e-mails have arrived. */
export function InboxConfirmForm({ textKey, isBusy, steps, onConfirm }: InboxConfirmFormProps) {
  const [typed, type] = useStepText(textKey, "confirmedWith");
  const name = typed.trim();
  const { code, inboxes, byHand } = testMails(steps);
  return (
    <form
      className="flex flex-col items-start gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        // Repeats the button's condition, so that a submit event can't pass on a blank name or
        // confirm while the run is busy.
        if (name && !isBusy) onConfirm(name);
      }}
    >
      {code && (
        <p className="flex flex-wrap items-center gap-2">
          <span>
            Test code <code className="font-mono wrap-anywhere">{code}</code>
          </span>
          <CopyButton text={code} label="Copy" size="sm" />
        </p>
      )}
      {inboxes.length > 0 && <p className="wrap-anywhere">Check the inbox of: {inboxes.join(", ")}</p>}
      {byHand.length > 0 && (
        <div>
          <p>Test these forms by hand:</p>
          <ul className="list-disc pl-5">
            {byHand.map((form) => (
              <li key={form} className="wrap-anywhere">
                {form}
              </li>
            ))}
          </ul>
        </div>
      )}
      <div className="flex w-full flex-wrap gap-2">
        <span className="max-w-80 min-w-0 flex-1 basis-52">
          <Input
            aria-label="Who confirmed receipt"
            placeholder="Who confirmed receipt"
            maxLength={MAX_SIGN_OFF_TEXT}
            value={typed}
            onChange={({ target }) => type(target.value)}
          />
        </span>
        <Button type="submit" variant="primary" disabled={isBusy || !name}>
          Mark done
        </Button>
      </div>
    </form>
  );
}

/**
 * Returns the test code, the inboxes that the earlier steps sent it to, and the forms that have to be tested by hand.
 */
function testMails(steps: readonly DeployStep[]) {
  // A step that is absent or has no data gives an empty object, so the destructuring below yields
  // undefined instead of throwing.
  const dataOf = (wanted: string) => steps.find(({ key }) => key === wanted)?.data ?? {};
  const { code, byHand } = dataOf("form-test");
  const { forms } = dataOf("confirm-forms");
  // An entry that isn't an object becomes null, which `distinctTexts` then drops.
  const recipients = (Array.isArray(forms) ? forms : []).map((form) =>
    isObject(form) ? form.confirmedRecipient : null,
  );
  return {
    code: typeof code === "string" ? code : "",
    inboxes: distinctTexts(recipients),
    byHand: distinctTexts(byHand),
  };
}

function distinctTexts(list: unknown): string[] {
  const texts = Array.isArray(list) ? list.filter((text) => typeof text === "string" && text !== "") : [];
  // The set keeps the first of equal texts in their order: a, b, a becomes a, b. The list above
  // uses the texts as React keys, so they must be distinct.
  return [...new Set<string>(texts)];
}
