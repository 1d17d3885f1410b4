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
  /** Without those that the user hid. The same list until a poll brings something new. */
  sessions: readonly ActiveSession[];
  /** What to say where none is listed; null while nobody knows. */
  emptyText: string | null;
  dismiss: (session: ActiveSession) => void;
  canDismiss: (session: ActiveSession) => boolean;
}

/** The agents that work or wait anywhere. All who call it share the polls, and what is hidden. */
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

/** The cards whose agent waits for its user, hidden ones too. The same list until that changes. */
export function useWaitingCards(): readonly WaitingCard[] {
  const options = { refetchInterval: POLL_MS, select: waitingCards };
  return rpc.project.activeSessions.useQuery(undefined, options).data ?? NOBODY;
}

function waitingCards(sessions: readonly ActiveSession[]): WaitingCard[] {
  return sessions
    .filter(({ kind, needsInput }) => kind === "card" && needsInput)
    .map(({ projectSlug, taskId }) => ({ projectId: projectSlug, cardId: taskId }));
}

/** One that works again is no longer over, whatever the user thought. */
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

/** Several components hand over the same answer. */
function keep(sessions: readonly ActiveSession[]): void {
  if (sessions === kept) return;
  if (!kept) window.addEventListener("pagehide", save);
  kept = sessions;
  save();
  // A session that goes and comes back later is another matter.
  const keys = new Set(sessions.map(sessionKey));
  const hidden = hiddenSessions.get();
  const left = hidden.filter((key) => keys.has(key));
  if (left.length < hidden.length) hiddenSessions.set(left);
}

/** Also on leaving: polls that bring nothing new write nothing, and what was saved last may be old by then. */
function save(): void {
  const answer = queryClient.getQueryState<ActiveSession[]>(
    getQueryKey(rpc.project.activeSessions, undefined, "query"),
  );
  if (answer?.data) writeStored(SNAPSHOT_KEY, snapshotOf(answer.data, answer.dataUpdatedAt));
}
