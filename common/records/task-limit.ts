/** How many agents "Start all" runs at once by default. */
export const DEFAULT_TASK_LIMIT = 5;

/** Any other value would mean "no limit", because a comparison with a word is never true. */
export function isTaskLimit(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
