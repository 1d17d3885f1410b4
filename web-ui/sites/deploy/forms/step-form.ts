import { dropUnsentTexts, useTypedText } from "../../../shell/unsent-text.js";

/** What each form of a manual step gets from its row. */
export interface StepFormProps {
  /** Where its texts are kept until the step is done. */
  place: string;
  /** A call for the run is on its way. */
  isBusy: boolean;
}

/** The texts that somebody has typed for a step of a run. */
export const stepPlace = (runId: string, idx: number): string => `deploy ${runId} ${idx} `;

export const useStepText = (place: string, name: string) => useTypedText(place + name, "");

export const forgetStepTexts = dropUnsentTexts;

export const FORMS = "forms";
