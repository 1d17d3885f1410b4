import { useEffect, useEffectEvent, useRef } from "react";
import type { SessionNotificationsOptions, SessionStates } from "../frame.js";

type KnownStates = ReadonlyMap<string, string>;

const ICON = "/favicon.ico";

/** Returns a card's title. If the title has to be loaded first, the notification waits for it. */
type TitleOf = (taskId: string) => string | Promise<string>;

/**
 * While the page is hidden, notifies the user of sessions that have failed or are ready for review since `previous`.
 * Ignores sessions that are new to the page.
 */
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
    const report = (name: string) => notify(news.title, news.body(name), () => open(taskId));
    const name = titleOf(taskId);
    if (typeof name === "string") report(name);
    else void name.then(report);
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
    // Browsers on phones have this constructor, but it throws. Their users get no notifications.
  }
}

export function useSessionNotifications(options: SessionNotificationsOptions): void {
  const { sessions, titleOf, open, inCowork, coworkSessions, coworkTitleOf, openCowork } = options;
  useTracker(sessions, titleOf, inCowork, open);
  useTracker(inCowork ? undefined : coworkSessions, coworkTitleOf, true, openCowork);
}

/**
 * Notifies the user of changes between two polls. Also remembers changes that caused no notification, otherwise a
 * change that the user saw on the page would be reported later.
 */
function useTracker(
  sessions: SessionStates | undefined,
  titleOf: TitleOf,
  cowork: boolean,
  open: (taskId: string) => void,
): void {
  const known = useRef<KnownStates>(new Map());
  const report = useEffectEvent((states: SessionStates) =>
    notifySessionTransitions(known.current, states, titleOf, cowork, open),
  );
  useEffect(() => {
    if (sessions) report(sessions);
    known.current = new Map(Object.entries(sessions ?? {}).map(([taskId, { state }]) => [taskId, state]));
  }, [sessions]);
}
