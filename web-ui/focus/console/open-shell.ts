import { useEffect, useEffectEvent } from "react";
import { openFocusSession } from "../../shell/window-events.js";

/** The sessions whose page is on the screen, each with the function that shows its shells. */
const pages = new Map<string, () => void>();
/** The session whose shells will be shown once its page is open. Null if there is none. */
let waiting: string | null = null;

/**
 * Shows a session's shells, even if the user is on another screen by now. Use this in notices that ask the user to type
 * something into a shell.
 */
export function openShell(sessionId: string): void {
  const show = pages.get(sessionId);
  if (!show) {
    waiting = sessionId;
    openFocusSession(sessionId);
  } else show();
}

/** Lets `openShell` show the shells on a session's page. */
export function useShellOpener(sessionId: string, onOpen: () => void): void {
  const show = useEffectEvent(onOpen);
  useEffect(() => {
    pages.set(sessionId, () => show());
    if (waiting === sessionId) show();
    waiting = null;
    return () => void pages.delete(sessionId);
  }, [sessionId]);
}
