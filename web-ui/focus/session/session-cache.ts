import { getQueryKey } from "@trpc/react-query";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { queryClient, type RpcOutputs, rpc } from "../../kit/rpc.js";

/**
 * A session's state as the page stores it. The server leaves out `session` if it hasn't changed, but here it is always
 * set.
 */
export interface SessionState extends Omit<RpcOutputs["focus"]["get"], "session"> {
  session: FocusSession;
}

/**
 * Returns the cache key of a session's state. It equals the key of a plain query, so that
 * `pageCache.focus.get.invalidate({ sessionId })` reloads the state.
 */
export function sessionKey(sessionId: string) {
  return getQueryKey(rpc.focus.get, { sessionId }, "query");
}

/** Returns the record that was read last, for use in event handlers. Null if there is none. */
export function lastReadSession(sessionId: string): FocusSession | null {
  return queryClient.getQueryData<SessionState>(sessionKey(sessionId))?.session ?? null;
}

/** Stores the record that the server returned after a change. */
export function keepSession(session: FocusSession): void {
  const key = sessionKey(session.id);
  queryClient.setQueryData<SessionState>(
    key,
    (state) => state && { ...state, session: newerSession(session, state.session) },
  );
}

/** Returns the newer record, because responses can arrive in the wrong order. Each change increases `updatedAt`. */
export function newerSession(one: FocusSession, other: FocusSession | null): FocusSession {
  return other && other.updatedAt > one.updatedAt ? other : one;
}
