import type { DeployRun } from "../../../../common/deploy/records.js";

/** Returns a list that an earlier step recorded. Empty if that step didn't run. */
export function recordedList<T>(
  { steps }: Pick<DeployRun, "steps">,
  stepKey: string,
  field: string,
  isItem: (value: unknown) => value is T,
): T[] {
  const list = steps.find(({ key }) => key === stepKey)?.data[field];
  return Array.isArray(list) ? list.filter(isItem) : [];
}
