import { DraftKind } from "../../../kit/forms/drafts.js";
import { dropUnsentTexts, hasUnsentText, useTypedText } from "../../../shell/unsent-text.js";
import type { FormsDraft } from "./forms-draft.js";

/** What each form of a manual step gets from its row. */
export interface StepFormProps {
  /** Where its texts are kept until the step is done. */
  place: string;
  /** A call for the run is on its way. */
  isBusy: boolean;
}

/** The texts that somebody has typed for a step of a run. */
export const stepPlace = (runId: string, idx: number): string => `deploy ${runId} ${idx} `;

/** For a form that asks for one text. */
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
