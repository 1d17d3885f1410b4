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

/** A record can be as large as fifty long clips, so an unchanged one is not sent again. */
async function readSession(sessionId: string, signal: AbortSignal): Promise<SessionState> {
  const last = lastReadSession(sessionId);
  const answer = await server.focus.get.query(
    { sessionId, known: last?.updatedAt },
    { ...largeAnswer, signal },
  );
  // Changed by this page meanwhile, the record that it has may be the newer one.
  const kept = lastReadSession(sessionId);
  const session = answer.session ? newerSession(answer.session, kept) : kept;
  if (session) return { ...answer, session };
  throw new Error("The session's record did not come.");
}

function useSessionQuery<Part>(
  sessionId: string | null,
  select: (state: SessionState) => Part,
  pollMs?: number,
) {
  return useQuery({
    queryKey: sessionKey(sessionId ?? ""),
    queryFn: sessionId === null ? skipToken : ({ signal }) => readSession(sessionId, signal),
    // A deleted session does not come back.
    refetchInterval: ({ state }) => (isGone(state.error) ? false : pollMs),
    select,
  });
}

export interface FocusSessionState extends Omit<SessionState, "session" | "usage"> {
  /** Null until it has been read for the first time. */
  session: FocusSession | null;
  /** Deleted, perhaps in another window. */
  isGone: boolean;
  /** Why there is nothing newer. */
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

/** The record as the user sees it: the stored one, with the changes under way over it. */
export function useFocusSession(sessionId: string): FocusSessionState {
  const query = useSessionQuery(sessionId, withoutUsage, POLL_MS);
  const changes = useSetupChanges(sessionId);
  const failure = useReadFailure(query);
  const stored = query.data?.session;
  const session = useMemo(() => (stored ? withChanges(stored, changes) : null), [stored, changes]);
  return { ...(query.data ?? unknown), session, isGone: isGone(query.error), failure };
}

/** The server's silence does not mean that. */
function isGone(error: unknown): boolean {
  return refusalCode(error) === "NOT_FOUND";
}

/** Apart from the rest, since it changes all the time while the agent works. */
export function useSessionUsage(sessionId: string): SessionState["usage"] {
  return useSessionQuery(sessionId, usageOf).data ?? null;
}

function withoutUsage({ usage: _, ...rest }: SessionState): Omit<SessionState, "usage"> {
  return rest;
}

function usageOf({ usage }: SessionState) {
  return usage;
}
