/**
 * Whether something from that moment still counts. A computer's clock can be hours ahead for a moment, and nothing from
 * then may count until it gets there again.
 */
export function isFresh(since: number, limitMs: number, now = Date.now()): boolean {
  const age = now - since;
  return age >= 0 && age < limitMs;
}
