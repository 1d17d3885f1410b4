import { KeptState, useKeptState } from "../../shell/kept-state.js";
import type { FilledForm } from "./form-values.js";

/** By chip, for the life of the page: a form that took a while is there again after Escape. */
const forms = new KeptState<Record<string, FilledForm | undefined>>({});

export interface KeptForm {
  form: FilledForm;
  fill: (change: Partial<FilledForm>) => void;
}

export function useKeptForm(chipId: string, start: () => FilledForm): KeptForm {
  const kept = useKeptState(forms, (all) => all[chipId]);
  const form = kept ?? start();
  return {
    form,
    fill: (change) => forms.change({ [chipId]: { ...(forms.get()[chipId] ?? form), ...change } }),
  };
}

export const clearKeptForm = (chipId: string) => forms.change({ [chipId]: undefined });
