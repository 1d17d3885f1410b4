import type { SessionRecord } from "../../../../common/records/session.js";

/** An agent at work writes all the time, and a person who sits there types. */
export const SILENCE_MS = 30 * 60_000;

/** When the agent last did something, where that is so long ago that nobody has worked since. */
export function silentSince({ lastOutputAt }: Pick<SessionRecord, "lastOutputAt">): number | null {
  const since = Date.parse(lastOutputAt);
  return Date.now() - since > SILENCE_MS ? since : null;
}
