import type { CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { CardDefaults } from "../../../common/records/project.js";

/** What these forms have controls for. Others set the rest. */
const SHOWN = [
  "model",
  "effort",
  "isolation",
  "autoReview",
  "autoCommit",
  "planMode",
  "skipPermissions",
] as const;

/**
 * The card defaults of a form as they are saved, with what its editing began from. For what a record leaves open the
 * form shows a default, which nobody else can have changed.
 */
export function defaultsToSave(
  form: { value: CompleteCardDefaults; began: CompleteCardDefaults },
  record: CardDefaults | null | undefined,
): { value: CardDefaults; began: CardDefaults } {
  const pick = (from: CompleteCardDefaults, names: readonly (typeof SHOWN)[number][]) =>
    Object.fromEntries(names.map((name) => [name, from[name]]));
  const chosen = SHOWN.filter((name) => record?.[name] !== undefined);
  return { value: pick(form.value, SHOWN), began: pick(form.began, chosen) };
}
