import { getQueryKey } from "@trpc/react-query";
import { useEffect, useMemo } from "react";
import { useReadFailure } from "../../kit/read-failure.js";
import { queryClient, rpc } from "../../kit/rpc.js";
import { sessionKey } from "../session-order.js";
import { readStoredJson, writeStored } from "../stored.js";
import { hiddenSessions } from "./panel-choices.js";
import { type ActiveSession, readActiveSessionsSnapshot, snapshotOf } from "./session-snapshot.js";

const POLL_MS = 5000;
const SNAPSHOT_KEY = "vintrel:activeSessionsSnapshot";

export interface ActiveSessions {
  /** The sessions without those that the user has hidden. The same list until something changes. */
  sessions: readonly ActiveSession[];
  /** The text for an empty list. Null while the sessions are loading. */
  emptyText: string | null;
  dismiss: (session: ActiveSession) => void;
  canDismiss: (session: ActiveSession) => boolean;
}

/**
 * Returns the agents that work or wait anywhere on this machine. All callers share the polls and the hidden sessions.
 */
export function useActiveSessions(): ActiveSessions {
  const query = rpc.project.activeSessions.useQuery(undefined, {
    refetchInterval: POLL_MS,
    placeholderData: lastVisit,
  });
  const { data, isPlaceholderData } = query;
  const failure = useReadFailure(query);
  const hidden = hiddenSessions.use();
  useEffect(() => {
    if (data && !isPlaceholderData) keep(data);
  }, [data, isPlaceholderData]);
  const sessions = useMemo(() => withoutHidden(data ?? [], hidden), [data, hidden]);
  return { sessions, emptyText: failure ?? (data ? "None right now." : null), dismiss, canDismiss };
}

export interface WaitingCard {
  projectId: string;
  cardId: string;
}

const NOBODY: readonly WaitingCard[] = [];

/** Returns the cards whose agent waits for the user, including hidden ones. The same list until that changes. */
export function useWaitingCards(): readonly WaitingCard[] {
  const options = { refetchInterval: POLL_MS, select: waitingCards };
  return rpc.project.activeSessions.useQuery(undefined, options).data ?? NOBODY;
}

function waitingCards(sessions: readonly ActiveSession[]): WaitingCard[] {
  return sessions
    .filter(({ kind, needsInput }) => kind === "card" && needsInput)
    .map(({ projectSlug, taskId }) => ({ projectId: projectSlug, cardId: taskId }));
}

/** Leaves out the sessions that the user has hidden, unless they are running again. */
export function withoutHidden(
  sessions: readonly ActiveSession[],
  hidden: readonly string[],
): readonly ActiveSession[] {
  return sessions.filter((session) => !canDismiss(session) || !hidden.includes(sessionKey(session)));
}

function canDismiss({ state }: ActiveSession): boolean {
  return state !== "running";
}

function dismiss(session: ActiveSession): void {
  const hidden = hiddenSessions.get();
  const key = sessionKey(session);
  if (canDismiss(session) && !hidden.includes(key)) hiddenSessions.set([...hidden, key]);
}

let stored: ActiveSession[] | undefined;

function lastVisit(): ActiveSession[] {
  stored ??= readActiveSessionsSnapshot(readStoredJson(SNAPSHOT_KEY), Date.now());
  return stored;
}

let kept: readonly ActiveSession[] | undefined;

/**
 * Stores a response, to show it when the page is next opened. Does so only once, although several components pass the
 * same response.
 */
function keep(sessions: readonly ActiveSession[]): void {
  if (sessions === kept) return;
  if (!kept) window.addEventListener("pagehide", save);
  kept = sessions;
  save();
  // Forgets hidden sessions that are gone. If one comes back later, the user may want to see it.
  const keys = new Set(sessions.map(sessionKey));
  const hidden = hiddenSessions.get();
  const left = hidden.filter((key) => keys.has(key));
  if (left.length < hidden.length) hiddenSessions.set(left);
}

/**
 * Stores the latest response and its time. Also called when the page closes, because polls without changes store
 * nothing, so the stored time may be too old by then.
 */
function save(): void {
  const answer = queryClient.getQueryState<ActiveSession[]>(
    getQueryKey(rpc.project.activeSessions, undefined, "query"),
  );
  if (answer?.data) writeStored(SNAPSHOT_KEY, snapshotOf(answer.data, answer.dataUpdatedAt));
}
