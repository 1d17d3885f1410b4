import type { SessionRecord } from "../../../../common/records/session.js";

/** After this long without output, nobody is working: an agent would write something, and a person would type. */
export const SILENCE_MS = 30 * 60_000;

/** Returns when the agent last did something, if that was so long ago that nobody has worked since. Null otherwise. */
export function silentSince({ lastOutputAt }: Pick<SessionRecord, "lastOutputAt">): number | null {
  const since = Date.parse(lastOutputAt);
  return Date.now() - since > SILENCE_MS ? since : null;
}
