import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { forgetRewriting } from "../../shell/rewriting.js";
import type { ChipSkill } from "./chip-routes.js";
import { type FilledForm, fittedForm } from "./form-values.js";

/** By chip, for the life of the page: a form that took a while is there again after Escape. */
const forms = new KeptState<Record<string, FilledForm | undefined>>({});

export interface KeptForm {
  form: FilledForm;
  fill: (change: Partial<FilledForm>) => void;
}

export function useKeptForm(
  chipId: string,
  { inputs, result }: Pick<ChipSkill, "inputs" | "result">,
): KeptForm {
  const kept = useKeptState(forms, (all) => all[chipId]);
  return {
    form: fittedForm(kept, inputs, result),
    fill: (change) =>
      forms.change({ [chipId]: { ...fittedForm(forms.get()[chipId], inputs, result), ...change } }),
  };
}

export const requestField = (chipId: string) => `request of chip ${chipId}`;

export function clearKeptForm(chipId: string): void {
  forms.change({ [chipId]: undefined });
  forgetRewriting(requestField(chipId));
}
