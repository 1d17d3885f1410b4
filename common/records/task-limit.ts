/** How many agents "Start all" runs at once by default. */
export const DEFAULT_TASK_LIMIT = 5;

/**
 * Only accepts positive whole numbers. A stored text would mean "no limit", because comparing a number with it is
 * always false.
 */
export function isTaskLimit(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
