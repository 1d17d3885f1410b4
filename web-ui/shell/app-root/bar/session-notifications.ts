import { useEffect, useEffectEvent, useRef } from "react";
import type { SessionNotificationsOptions, SessionStates } from "../frame.js";

type KnownStates = ReadonlyMap<string, string>;

const ICON = "/favicon.ico";

/** A title that has to be read first is told as soon as it is there. */
type TitleOf = (taskId: string) => string | Promise<string>;

/** Tells a user who is elsewhere which sessions came to need them. What is new to the page tells nothing. */
export function notifySessionTransitions(
  previous: KnownStates,
  sessions: SessionStates,
  titleOf: TitleOf,
  cowork: boolean,
  open: (taskId: string) => void = () => undefined,
): void {
  if (!("Notification" in globalThis) || Notification.permission !== "granted") return;
  if (document.visibilityState !== "hidden") return;
  for (const [taskId, { state }] of Object.entries(sessions)) {
    const last = previous.get(taskId);
    if (last === undefined || last === state) continue;
    const news = newsOf(state, cowork);
    if (!news) continue;
    const tell = (name: string) => notify(news.title, news.body(name), () => open(taskId));
    const name = titleOf(taskId);
    if (typeof name === "string") tell(name);
    else void name.then(tell);
  }
}

function newsOf(state: string, cowork: boolean) {
  if (state === "failed")
    return { title: "Task Failed", body: (name: string) => `"${name}" encountered an error` };
  if (state !== "review") return null;
  if (cowork) return { title: "Ready for you", body: (name: string) => name };
  return { title: "Task Ready for Review", body: (name: string) => `"${name}" is waiting for your review` };
}

function notify(title: string, body: string, open: () => void): void {
  try {
    const notification = new Notification(title, { body, icon: ICON });
    notification.onclick = () => {
      notification.close();
      window.focus();
      open();
    };
  } catch {
    // Browsers on phones have the constructor and refuse it.
  }
}

export function useSessionNotifications(options: SessionNotificationsOptions): void {
  const { sessions, titleOf, open, inCowork, coworkSessions, coworkTitleOf, openCowork } = options;
  useTracker(sessions, titleOf, inCowork, open);
  useTracker(inCowork ? undefined : coworkSessions, coworkTitleOf, true, openCowork);
}

/** Also remembers what it did not tell: a change that the user could see is never told later. */
function useTracker(
  sessions: SessionStates | undefined,
  titleOf: TitleOf,
  cowork: boolean,
  open: (taskId: string) => void,
): void {
  const known = useRef<KnownStates>(new Map());
  const tell = useEffectEvent((states: SessionStates) =>
    notifySessionTransitions(known.current, states, titleOf, cowork, open),
  );
  useEffect(() => {
    if (sessions) tell(sessions);
    known.current = new Map(Object.entries(sessions ?? {}).map(([taskId, { state }]) => [taskId, state]));
  }, [sessions]);
}
