import { Badge } from "../../kit/badge.js";
import { Notice } from "./notice.js";

interface MemoryFault {
  /**
   * The `memoryFault` from `session.list`, if there is one. Any fault but "stale" means that the team's memory refuses
   * this machine's own credential.
   */
  fault: string | null | undefined;
}

const RESTART = "Restart the session to reconnect.";
const SIGN_IN = "Sign in to Quellan again to get a working credential.";

/** Says that a running session can't reach the team's memory, and how to fix that. */
export function SessionMemoryNotice({ fault }: MemoryFault) {
  if (!fault) return null;
  const [title, reason, advice] =
    fault === "stale"
      ? ["This session's memory is disconnected.", "It is running a credential that was replaced.", RESTART]
      : [
          "Team memory is refusing this machine's credential.",
          "Every running session is affected, and restarting them will not help.",
          SIGN_IN,
        ];
  return (
    <Notice role="alert">
      <strong className="font-medium">{title}</strong>{" "}
      <span className="text-muted">{`${reason} ${advice}`}</span>
    </Notice>
  );
}

/** Like `SessionMemoryNotice`, but as a badge for a card. */
export function SessionMemoryBadge({ fault }: MemoryFault) {
  if (!fault) return null;
  const title =
    fault === "stale"
      ? `This session's memory is disconnected — it is running a credential that was replaced. ${RESTART}`
      : `Team memory is refusing this machine's credential, so no session has memory. ${SIGN_IN}`;
  return (
    <Badge tone="warn" title={title}>
      No memory
    </Badge>
  );
}
