import type { SessionRecord } from "./records/session.js";

/**
 * Marks an activity that has a message from Claude's program instead of the model's answer, for example about a reached
 * limit.
 */
export const TURN_NOTICE = "turn-notice";

/** The message that a session's last turn ended with instead of an answer. Null if it ended normally. */
export function turnNotice({ latestActivity }: Pick<SessionRecord, "latestActivity">): string | null {
  return latestActivity?.toolName === TURN_NOTICE ? latestActivity.text : null;
}
