import type { CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { CardDefaults } from "../../../common/records/project.js";

/** The defaults that the forms for card defaults have controls for. The others are set elsewhere. */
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
 * Returns the card defaults to save, and as `began` the stored values that the edit started from. With these, the
 * server keeps what others have changed since. A default that wasn't stored isn't in `began`.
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
