import type { SessionState } from "../../common/records/session.js";
import type { WorktreeHold } from "../../server/agents/worktrees/remove-worktree.js";

export interface JudgedWorktree {
  /** Null without a record. */
  sessionState: SessionState | null;
  /** What speaks against its removal; null when nothing does. "unreadable" when git could not say. */
  hold: Pick<WorktreeHold, "why" | "reason" | "files"> | null | "unreadable";
}

/** An idle session is one that is just being started. */
const ACTIVE: readonly (SessionState | null)[] = ["idle", "running", "review", "paused", "failed"];

export const isActiveSession = (state: SessionState | null) => ACTIVE.includes(state);

export interface RecordsKnown {
  /** Whether the session records of all projects could be read. */
  areComplete: boolean;
  /** Whether worktrees of another data directory may lie here too. */
  isSharedFolder: boolean;
}

/** Why a worktree stays; null when it may go. */
export function reasonToKeep(
  { sessionState, hold }: JudgedWorktree,
  { areComplete, isSharedFolder }: RecordsKnown,
): string | null {
  if (isActiveSession(sessionState)) return `session is ${sessionState}`;
  if (hold === "unreadable") return "could not read git status";
  if (hold) {
    const { why, reason, files } = hold;
    return why === "work" && files.length > 0
      ? `${files.length} uncommitted path(s), first: ${files[0]}`
      : reason;
  }
  if (sessionState !== null) return null;
  if (!areComplete) return "session records could not be read";
  return isSharedFolder ? "record missing" : null;
}
