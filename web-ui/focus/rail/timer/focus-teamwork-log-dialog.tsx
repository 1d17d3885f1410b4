import { useEffect } from "react";
import type { FocusCardLink, FocusSession } from "../../../../common/records/focus-session.js";

export interface FocusTeamworkLogDialogProps {
  session: FocusSession;
  entryIds: readonly string[];
  unloggedMs: number;
  /** The card that the time belongs to, also when the session tracks it no longer. */
  cardContext?: FocusCardLink;
  fromCompletion?: boolean;
  /** Gets true when the time could not be logged, so that nobody throws it away. */
  onClose: (hasFailed?: boolean) => void;
}

/** Writes a session's time to the user's time tracker. As long as none can be connected, there is nothing to ask. */
export function FocusTeamworkLogDialog({ onClose }: FocusTeamworkLogDialogProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it answers once, as a person does.
  useEffect(() => onClose(true), []);
  return null;
}
