/*
 * Shows the text fields that a manual step asks for, and passes their trimmed texts on when the
 * user signs off. The step's key selects both the fields and an optional confirmation sentence
 * from the tables in the rules folder. Typed texts live in a draft under `textKey`, and the button
 * stays disabled until each field is filled and short enough. With a sentence, submitting only
 * opens a dialog, whose button then signs off; without one, submitting signs off directly.
 */
import { useState } from "react";
import type { DeployStep } from "../../../../common/deploy/records.js";
import { MAX_SIGN_OFF_LIST, MAX_SIGN_OFF_TEXT } from "../../../../common/field-limits.js";
import { ownValue } from "../../../../common/json.js";
import { Button } from "../../../kit/button.js";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { Field } from "../../../kit/field.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { SIGN_OFF_CONFIRM_TEXTS, SIGN_OFF_FIELDS, type SignOffField } from "../rules/sign-off-steps.js";
import { type StepFormProps, signOffDrafts } from "./step-form.js";

interface SignOffFormProps extends StepFormProps {
  step: Pick<DeployStep, "key" | "title">;
  onSignOff: (fields: Record<string, string>) => void;
}

/** Lets the user confirm work that was done outside of Plenara. */
export function SignOffForm({ textKey, isBusy, step, onSignOff }: SignOffFormProps) {
  const { key, title } = step;
  // A step without an entry has no fields. `isFilled` is then true, because `every` holds for an
  // empty list, so the step can be signed off at once.
  const fields = ownValue(SIGN_OFF_FIELDS, key) ?? [];
  const sentence = ownValue(SIGN_OFF_CONFIRM_TEXTS, key);
  const nothing = Object.fromEntries(fields.map(({ name }) => [name, ""]));
  const draft = useDraft(signOffDrafts, textKey, nothing);
  // A field that the draft has no text for reads as empty, which keeps the input controlled.
  const textOf = ({ name }: SignOffField) => ownValue(draft.value, name) ?? "";
  const signed = Object.fromEntries(fields.map((field) => [field.name, textOf(field).trim()]));
  // The length is measured before trimming, so white space at the ends counts towards the limit.
  const isFilled = fields.every((field) => textOf(field).trim() !== "" && !isTooLong(textOf(field)));
  const mayGo = !isBusy && isFilled;
  // Opening depends on this state and on `mayGo`. The state is also reset during rendering,
  // because otherwise the question would reappear by itself as soon as the button was enabled
  // again.
  const [isAsking, ask] = useState(false);
  // Close the question when the button that opened it is disabled.
  if (isAsking && !mayGo) ask(false);
  return (
    <form
      className="flex flex-col items-start gap-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (!mayGo) return;
        if (sentence) ask(true);
        else onSignOff(signed);
      }}
    >
      {fields.map((field) => (
        <div key={field.name} className="w-full max-w-120">
          <SignOffText
            field={field}
            text={textOf(field)}
            onType={(text) => draft.change({ [field.name]: text })}
          />
        </div>
      ))}
      <div className="flex flex-wrap items-center gap-2">
        <UnsavedMark draft={draft} />
        <Button type="submit" variant="primary" disabled={!mayGo}>
          Sign off
        </Button>
      </div>
      {isAsking && mayGo && (
        <ConfirmDialog
          title={`${title}?`}
          message={sentence}
          confirmLabel="Sign off"
          danger={false}
          onCancel={() => ask(false)}
          onConfirm={() => {
            ask(false);
            onSignOff(signed);
          }}
        />
      )}
    </form>
  );
}

/**
 * A text that is too long is refused. If it were cut off instead, nobody would notice that some redirects are missing.
 */
const isTooLong = (text: string) => text.length > MAX_SIGN_OFF_LIST;
const TOO_LONG = `At most ${MAX_SIGN_OFF_LIST.toLocaleString("en")} characters. Nothing was cut off.`;

interface SignOffTextProps {
  field: SignOffField;
  text: string;
  onType: (text: string) => void;
}

/**
 * A long field has no `maxLength`, so that a pasted list stays whole and the error can show. A
 * single-line field is limited by the browser while typing.
 */
function SignOffText({ field: { label, placeholder = label, isLong }, text, onType }: SignOffTextProps) {
  const own = { placeholder, value: text, spellCheck: false };
  return (
    <Field label={label} error={isTooLong(text) && TOO_LONG}>
      {isLong ? (
        <Textarea {...own} rows={8} onChange={({ target }) => onType(target.value)} />
      ) : (
        <Input {...own} maxLength={MAX_SIGN_OFF_TEXT} onChange={({ target }) => onType(target.value)} />
      )}
    </Field>
  );
}
