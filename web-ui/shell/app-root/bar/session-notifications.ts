import { useEffect, useEffectEvent, useRef } from "react";
import type { SessionNotificationsOptions, SessionStates } from "../frame.js";

type KnownStates = ReadonlyMap<string, string>;

const ICON = "/favicon.ico";

/** Tells a user who is elsewhere which sessions came to need them. What is new to the page tells nothing. */
export function notifySessionTransitions(
  previous: KnownStates,
  sessions: SessionStates,
  titleOf: (taskId: string) => string,
  cowork: boolean,
): void {
  if (!("Notification" in globalThis) || Notification.permission !== "granted") return;
  if (document.visibilityState !== "hidden") return;
  for (const [taskId, { state }] of Object.entries(sessions)) {
    const last = previous.get(taskId);
    if (last === undefined || last === state) continue;
    const name = titleOf(taskId);
    if (state === "review" && cowork) notify("Ready for you", name);
    else if (state === "review") notify("Task Ready for Review", `"${name}" is waiting for your review`);
    else if (state === "failed") notify("Task Failed", `"${name}" encountered an error`);
  }
}

function notify(title: string, body: string): void {
  try {
    new Notification(title, { body, icon: ICON });
  } catch {
    // Browsers on phones have the constructor and refuse it.
  }
}

export function useSessionNotifications(options: SessionNotificationsOptions): void {
  const { sessions, titleOf, inCowork, coworkSessions, coworkTitleOf } = options;
  useTracker(sessions, titleOf, inCowork);
  useTracker(inCowork ? undefined : coworkSessions, coworkTitleOf, true);
}

/** Also remembers what it did not tell: a change that the user could see is never told later. */
function useTracker(
  sessions: SessionStates | undefined,
  titleOf: (taskId: string) => string,
  cowork: boolean,
): void {
  const known = useRef<KnownStates>(new Map());
  const tell = useEffectEvent((states: SessionStates) =>
    notifySessionTransitions(known.current, states, titleOf, cowork),
  );
  useEffect(() => {
    if (sessions) tell(sessions);
    known.current = new Map(Object.entries(sessions ?? {}).map(([taskId, { state }]) => [taskId, state]));
  }, [sessions]);
}
