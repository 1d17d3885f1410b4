import type { SessionState } from "../../common/records/session.js";
import { parsePorcelainPaths } from "../../server/agents/git/porcelain.js";

export type WorktreeVerdict = "session-active" | "unreadable" | "dirty" | "reclaimable";

export interface WorktreeFacts {
  taskId: string;
  path: string;
  /** Null without a record. */
  sessionState: SessionState | null;
  /** What `git status --porcelain` printed; null when it failed. */
  porcelain: string | null;
}

export interface JudgedWorktree extends Omit<WorktreeFacts, "porcelain"> {
  verdict: WorktreeVerdict;
  /** Changes that are nowhere else. */
  blocking: string[];
}

/** An idle session is one that is just being started. */
const ACTIVE: readonly (SessionState | null)[] = ["idle", "running", "review", "paused", "failed"];

export const isActiveSession = (state: SessionState | null) => ACTIVE.includes(state);

export function classifyWorktree({ porcelain, ...worktree }: WorktreeFacts): JudgedWorktree {
  const blocking = porcelain === null ? [] : parsePorcelainPaths(porcelain);
  return { ...worktree, verdict: judge(worktree.sessionState, porcelain, blocking), blocking };
}

function judge(
  sessionState: SessionState | null,
  porcelain: string | null,
  blocking: readonly string[],
): WorktreeVerdict {
  if (isActiveSession(sessionState)) return "session-active";
  if (porcelain === null) return "unreadable";
  return blocking.length > 0 ? "dirty" : "reclaimable";
}

export interface RecordsKnown {
  /** Whether the session records of all projects could be read. */
  areComplete: boolean;
  /** Whether worktrees of another data directory may lie here too. */
  isSharedFolder: boolean;
}

/** Why a worktree stays; null when it may go. */
export function reasonToKeep(
  { verdict, blocking, sessionState }: JudgedWorktree,
  { areComplete, isSharedFolder }: RecordsKnown,
): string | null {
  switch (verdict) {
    case "session-active":
      return `session is ${sessionState}`;
    case "unreadable":
      return "could not read git status";
    case "dirty":
      return `${blocking.length} uncommitted path(s), first: ${blocking[0]}`;
    case "reclaimable":
      if (sessionState !== null) return null;
      if (!areComplete) return "session records could not be read";
      return isSharedFolder ? "record missing" : null;
  }
}
