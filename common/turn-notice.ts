import type { SessionRecord } from "./records/session.js";

/** Marks an activity as what Claude's program wrote in the model's place, as when a limit is reached. */
export const TURN_NOTICE = "turn-notice";

/** With what a session's last turn has ended instead of an answer; null where it has ended as it should. */
export function turnNotice({ latestActivity }: Pick<SessionRecord, "latestActivity">): string | null {
  return latestActivity?.toolName === TURN_NOTICE ? latestActivity.text : null;
}
