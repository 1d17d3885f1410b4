import type { FocusCardLink, FocusSession } from "../../../../common/records/focus-session.js";

export interface FocusTeamworkLogDialogProps {
  session: FocusSession;
  /** What is marked as logged. */
  entryIds: readonly string[];
  unloggedMs: number;
  cardContext: FocusCardLink | null;
  /** The session's card has just been completed. */
  fromCompletion: boolean;
  /** True when logging has failed: the time must not be lost with its session. */
  onClose: (hasFailed?: boolean) => void;
}

/** Logs a session's time to Teamwork, once that can be connected. */
export function FocusTeamworkLogDialog(_: FocusTeamworkLogDialogProps) {
  return null;
}
