/** How many agents "Start all" lets work at once, where nobody has chosen. */
export const DEFAULT_TASK_LIMIT = 5;

/** Any other value would compare as "no limit": a word is never reached. */
export function isTaskLimit(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
