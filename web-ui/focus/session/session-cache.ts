import { getQueryKey } from "@trpc/react-query";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { queryClient, type RpcOutputs, rpc } from "../../kit/rpc.js";

/** What the page keeps: an answer without a record means that the record is still the one before. */
export interface SessionState extends Omit<RpcOutputs["focus"]["get"], "session"> {
  session: FocusSession;
}

/** The same as a plain query's, so that `pageCache.focus.get.invalidate({ sessionId })` means this one. */
export function sessionKey(sessionId: string) {
  return getQueryKey(rpc.focus.get, { sessionId }, "query");
}

/** The record as it was read last, for what follows a click. */
export function lastReadSession(sessionId: string): FocusSession | null {
  return queryClient.getQueryData<SessionState>(sessionKey(sessionId))?.session ?? null;
}

/** After a change whose answer is the record. */
export function keepSession(session: FocusSession): void {
  const key = sessionKey(session.id);
  queryClient.setQueryData<SessionState>(
    key,
    (state) => state && { ...state, session: newerSession(session, state.session) },
  );
}

/** Answers overtake one another, and every change gives its record a later time. */
export function newerSession(one: FocusSession, other: FocusSession | null): FocusSession {
  return other && other.updatedAt > one.updatedAt ? other : one;
}
