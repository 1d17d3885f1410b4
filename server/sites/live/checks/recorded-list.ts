import type { DeployRun } from "../../../../common/deploy/records.js";

/** What an earlier step has recorded; empty when it did not run. */
export function recordedList<T>(
  { steps }: Pick<DeployRun, "steps">,
  stepKey: string,
  field: string,
  isItem: (value: unknown) => value is T,
): T[] {
  const list = steps.find(({ key }) => key === stepKey)?.data[field];
  return Array.isArray(list) ? list.filter(isItem) : [];
}
