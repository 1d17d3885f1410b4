import { DraftKind } from "../../../kit/forms/drafts.js";
import { dropUnsentTexts, hasUnsentText, useTypedText } from "../../../shell/unsent-text.js";
import type { FormsDraft } from "./forms-draft.js";

/** The props that the forms of all manual steps have. */
export interface StepFormProps {
  /** The key that the form's texts are stored under until the step is done. */
  place: string;
  /** Whether a call for the run is in progress. */
  isBusy: boolean;
}

/** Returns the beginning of all keys that a step's typed texts are stored under. */
export const stepTextsKey = (runId: string, idx: number): string => `deploy ${runId} ${idx} `;

/** Returns the stored text of one field, and a function that changes it. */
export const useStepText = (place: string, name: string) => useTypedText(place + name, "");

export const formsDrafts = new DraftKind<FormsDraft>("deploy forms", { startsSomething: true });
export const signOffDrafts = new DraftKind<Record<string, string>>("deploy sign-off", {
  startsSomething: true,
});

const entriesOf = (place: string) => [formsDrafts.entryOf(place), signOffDrafts.entryOf(place)];

export function hasStepTexts(place: string): boolean {
  return hasUnsentText(place) || entriesOf(place).some(({ isUnsaved }) => isUnsaved);
}

export function forgetStepTexts(place: string): void {
  dropUnsentTexts(place);
  for (const entry of entriesOf(place)) entry.discard();
}
