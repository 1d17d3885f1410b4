/**
 * Whether something from that moment still counts. A computer's clock can be hours ahead for a moment, and nothing from
 * then may count until it gets there again.
 */
export function isFresh(since: number, limitMs: number, now = Date.now()): boolean {
  const age = now - since;
  return age >= 0 && age < limitMs;
}

/** Whether an earlier server wrote it. What says that it comes from later than now does too: its clock was ahead. */
export function isOfEarlierServer(writtenAt: string, serverStart: Date, now = Date.now()): boolean {
  const at = Date.parse(writtenAt);
  return at < serverStart.getTime() || at > now;
}
