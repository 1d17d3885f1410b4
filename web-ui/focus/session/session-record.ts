import { skipToken, useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, server } from "../../kit/rpc.js";
import { refusalCode } from "../../shell/refusal.js";
import { withChanges } from "../model/setup-patch.js";
import { lastReadSession, newerSession, type SessionState, sessionKey } from "./session-cache.js";
import { useSetupChanges } from "./setup-changes.js";

const POLL_MS = 2000;

/** Reads a session's state. Only loads the record if it has changed, because it can be as large as fifty long clips. */
async function readSession(sessionId: string, signal: AbortSignal): Promise<SessionState> {
  const last = lastReadSession(sessionId);
  const answer = await server.focus.get.query(
    { sessionId, known: last?.updatedAt },
    { ...largeAnswer, signal },
  );
  // If this page has changed the record in the meantime, the stored one may be newer.
  const kept = lastReadSession(sessionId);
  const session = answer.session ? newerSession(answer.session, kept) : kept;
  if (session) return { ...answer, session };
  throw new Error("The session's record could not be loaded.");
}

function useSessionQuery<Part>(
  sessionId: string | null,
  select: (state: SessionState) => Part,
  pollMs?: number,
) {
  return useQuery({
    queryKey: sessionKey(sessionId ?? ""),
    queryFn: sessionId === null ? skipToken : ({ signal }) => readSession(sessionId, signal),
    // Stop polling for a deleted session, because it never comes back.
    refetchInterval: ({ state }) => (isGone(state.error) ? false : pollMs),
    select,
  });
}

export interface FocusSessionState extends Omit<SessionState, "session" | "usage"> {
  /** Null until it has been read for the first time. */
  session: FocusSession | null;
  /** Whether the session was deleted, perhaps in another window. */
  isGone: boolean;
  /** Why the record can't be refreshed. Null if it can. */
  failure: string | null;
}

const unknown = {
  running: false,
  canResume: false,
  sequencerTimedOut: false,
  startFailure: null,
  branch: null,
  worktree: null,
};

/** Returns the record as the user sees it, which includes changes that are still being saved. */
export function useFocusSession(sessionId: string): FocusSessionState {
  const query = useSessionQuery(sessionId, withoutUsage, POLL_MS);
  const changes = useSetupChanges(sessionId);
  const failure = useReadFailure(query);
  const stored = query.data?.session;
  const session = useMemo(() => (stored ? withChanges(stored, changes) : null), [stored, changes]);
  return { ...(query.data ?? unknown), session, isGone: isGone(query.error), failure };
}

/** Whether the session was deleted. If the server doesn't respond, it may still exist. */
function isGone(error: unknown): boolean {
  return refusalCode(error) === "NOT_FOUND";
}

/**
 * Returns the session's tokens and costs. Null until they are loaded. They change all the time, so this is separate
 * from `useFocusSession`, which renders the whole page.
 */
export function useSessionUsage(sessionId: string): SessionState["usage"] {
  return useSessionQuery(sessionId, usageOf).data ?? null;
}

function withoutUsage({ usage: _, ...rest }: SessionState): Omit<SessionState, "usage"> {
  return rest;
}

function usageOf({ usage }: SessionState) {
  return usage;
}
