/*
 * Keeps a partly filled chip form while its dialog is closed. The typed part goes into a draft and
 * the chosen files into separate state, both by chip id, and useKeptForm joins them again through
 * fittedForm. Changes go back through `fill`, which splits them the same way, and clearKeptForm
 * empties both stores together.
 */
import { DraftKind } from "../../kit/forms/drafts.js";
import { isSame } from "../../kit/forms/typed-fields.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { forgetRewriting } from "../../shell/rewriting.js";
import type { ChipSkill } from "./chip-routes.js";
import { emptyForm, type FilledForm, fittedForm } from "./form-values.js";

type TypedForm = Omit<FilledForm, "files">;
type ChosenFiles = FilledForm["files"];

/** The typed values by chip id, without those that are the chip's defaults. */
const drafts = new DraftKind<TypedForm>("chip", { startsSomething: true });
/** Chosen files, by chip id. A reload loses them. */
const files = new KeptState<Record<string, ChosenFiles | undefined>>({});
/**
 * Shared, so that a chip without files gets the same object at each render.
 */
const NO_FILES: ChosenFiles = {};

export interface KeptForm {
  form: FilledForm;
  fill: (change: Partial<FilledForm>) => void;
  draft: Pick<Draft<TypedForm>, "isChanged" | "startsSomething" | "clashes" | "discard" | "insist">;
}

export function useKeptForm(
  chipId: string,
  { inputs, result }: Pick<ChipSkill, "inputs" | "result">,
): KeptForm {
  const empty = emptyForm(inputs, result);
  const draft = useDraft(drafts, chipId, { ...withoutFiles(empty), values: {} });
  const chosen = useKeptState(files, (all) => all[chipId]) ?? NO_FILES;
  return {
    form: fittedForm({ ...draft.value, files: chosen }, inputs, result),
    fill({ files: own, ...change }) {
      if (own) files.change({ [chipId]: own });
      // Leaves out values equal to the chip's defaults. A field missing from the draft gets its
      // default from fittedForm, so it follows the chip if a new version changes that default.
      const filled = Object.entries(change.values ?? {}).filter(
        ([id, value]) => !isSame(value, empty.values[id]),
      );
      // A change without values, such as a new note, must not add an empty `values`, which would
      // stand for a form full of defaults.
      draft.change(change.values ? { ...change, values: Object.fromEntries(filled) } : change);
    },
    draft: {
      ...draft,
      isChanged: draft.isChanged || Object.keys(chosen).length > 0,
      discard: () => clearKeptForm(chipId),
    },
  };
}

function withoutFiles({ files: _, ...form }: FilledForm): TypedForm {
  return form;
}

export const requestField = (chipId: string) => `request of chip ${chipId}`;

export function clearKeptForm(chipId: string): void {
  drafts.entryOf(chipId).discard();
  files.change({ [chipId]: undefined });
  forgetRewriting(requestField(chipId));
}
