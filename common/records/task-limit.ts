/** How many agents "Start all" runs at once by default. */
export const DEFAULT_TASK_LIMIT = 5;

/**
 * Rejects everything but positive whole numbers. A word would mean "no limit", because no number is greater than a
 * word.
 */
export function isTaskLimit(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
