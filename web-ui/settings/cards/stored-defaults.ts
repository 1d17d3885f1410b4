import type { CompleteCardDefaults } from "../../../common/card-defaults.js";
import type { CardDefaults } from "../../../common/records/project.js";

/** No control of these forms sets them, but others do. */
const UNSHOWN = ["baseRef", "agent", "skerrow"] as const;

/** What a form is saved as: its own values, beside what is stored by now in the fields that it does not show. */
export function defaultsToStore(
  form: CompleteCardDefaults,
  stored: CardDefaults | null | undefined,
): CardDefaults {
  const kept = UNSHOWN.map((field) => [field, stored?.[field]] as const);
  return { ...form, ...Object.fromEntries(kept.filter(([, value]) => value !== undefined)) };
}
