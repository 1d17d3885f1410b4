/**
 * Whether a moment is less than `limitMs` ago. False for a moment in the future, which was recorded while the
 * computer's clock was ahead.
 */
export function isFresh(since: number, limitMs: number, now = Date.now()): boolean {
  const age = now - since;
  return age >= 0 && age < limitMs;
}

/**
 * Whether an earlier server wrote something at this time. True for the future, because that server's clock was ahead.
 */
export function isOfEarlierServer(writtenAt: string, serverStart: Date, now = Date.now()): boolean {
  const at = Date.parse(writtenAt);
  return at < serverStart.getTime() || at > now;
}
