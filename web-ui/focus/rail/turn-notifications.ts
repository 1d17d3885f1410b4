import { useEffect, useEffectEvent, useRef } from "react";
import type { FocusTurnState } from "../../../common/focus/live-events.js";
import { callFromTitle } from "../../shell/window-title.js";

type Attention = "finished" | "needs-you";

/** Returns why the agent's new state concerns a user who is looking elsewhere. Null if it doesn't. */
export function turnAttention(previous: FocusTurnState, next: FocusTurnState): Attention | null {
  if (next === previous) return null;
  if (next === "waiting") return "needs-you";
  return previous === "working" && next === "idle" ? "finished" : null;
}

const texts = {
  finished: { mark: "✓", title: "Claude finished", body: (name: string) => `${name} is ready for you.` },
  "needs-you": {
    mark: "●",
    title: "Claude needs you",
    body: (name: string) => `${name} is waiting on a prompt.`,
  },
} as const;

function titleCall(kind: Attention, name: string): string {
  return `${texts[kind].mark} ${name.trim() || texts[kind].title}`;
}

export function notifyTurnChange(kind: Attention, name: string, onNeedsYou: () => void): void {
  if (typeof Notification === "undefined" || Notification.permission !== "granted") return;
  const { title, body } = texts[kind];
  try {
    const notification = new Notification(title, {
      body: body(name || "The Focus session"),
      icon: "/favicon.ico",
      tag: `focus-${name}`,
    });
    notification.onclick = () => {
      notification.close();
      window.focus();
      if (kind === "needs-you") onNeedsYou();
    };
  } catch {
    // Ignore this, because some browsers offer notifications and then refuse them. The window's title changes anyway.
  }
}

const isInSight = () => !document.hidden && document.hasFocus();

/**
 * If the agent finishes or needs the user while they are looking elsewhere, shows a notification and changes the
 * window's title.
 */
export function useTurnNotifications(
  name: string,
  turn: FocusTurnState,
  running: boolean,
  onNeedsYou: () => void,
): void {
  const previous = useRef<FocusTurnState>("none");
  const answer = useEffectEvent(onNeedsYou);
  useEffect(() => {
    const attention = running ? turnAttention(previous.current, turn) : null;
    previous.current = running ? turn : "none";
    if (!attention || isInSight()) return;
    notifyTurnChange(attention, name, () => answer());
    callFromTitle(titleCall(attention, name));
  }, [name, turn, running]);

  useEffect(() => {
    const clear = () => callFromTitle(null);
    const check = () => isInSight() && clear();
    document.addEventListener("visibilitychange", check);
    window.addEventListener("focus", check);
    return () => {
      document.removeEventListener("visibilitychange", check);
      window.removeEventListener("focus", check);
      clear();
    };
  }, []);
}
