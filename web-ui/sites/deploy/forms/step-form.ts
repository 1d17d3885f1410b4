import { DraftKind } from "../../../kit/forms/drafts.js";
import { dropUnsentTexts, hasUnsentText, useTypedText } from "../../../shell/unsent-text.js";
import type { FormsDraft } from "./forms-draft.js";

/** The props that the forms of all manual steps have. */
export interface StepFormProps {
  /** The key that the form's texts are stored under until the step is done. */
  textKey: string;
  /**
   * Whether the run is being continued, signed off, rejected or cancelled, or one of its steps is being skipped. The
   * form can't be submitted then.
   */
  isBusy: boolean;
}

/** Returns the beginning of all keys that a step's typed texts are stored under. */
export const stepTextsKey = (runId: string, idx: number): string => `deploy ${runId} ${idx} `;

/** Returns the stored text of one field, and a function that changes it. */
export const useStepText = (textKey: string, name: string) => useTypedText(textKey + name, "");

export const formsDrafts = new DraftKind<FormsDraft>("deploy forms", { startsSomething: true });
export const signOffDrafts = new DraftKind<Record<string, string>>("deploy sign-off", {
  startsSomething: true,
});

const entriesOf = (textKey: string) => [formsDrafts.entryOf(textKey), signOffDrafts.entryOf(textKey)];

export function hasStepTexts(textKey: string): boolean {
  return hasUnsentText(textKey) || entriesOf(textKey).some(({ isUnsaved }) => isUnsaved);
}

export function forgetStepTexts(textKey: string): void {
  dropUnsentTexts(textKey);
  for (const entry of entriesOf(textKey)) entry.discard();
}
