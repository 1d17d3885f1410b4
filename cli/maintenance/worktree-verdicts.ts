import type { SessionState } from "../../common/records/session.js";
import type { WorktreeHold } from "../../server/agents/worktrees/remove-worktree.js";

export interface JudgedWorktree {
  /** Null if there is no session record. */
  sessionState: SessionState | null;
  /** Why the worktree must not be removed. Null if there is no reason, and "unreadable" if git can't read it. */
  hold: Pick<WorktreeHold, "why" | "reason" | "files"> | null | "unreadable";
}

/** Includes "idle", because such a session is just being started. */
const ACTIVE: readonly (SessionState | null)[] = ["idle", "running", "review", "paused", "failed"];

export const isActiveSession = (state: SessionState | null) => ACTIVE.includes(state);

export interface RecordsKnown {
  /** Whether the session records of all projects could be read. */
  areComplete: boolean;
  /** Whether the folder may also contain worktrees of another data directory. */
  isSharedFolder: boolean;
}

/** Returns why a worktree must stay. Null if it can be removed. */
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
