import { useEffect, useEffectEvent } from "react";
import { openFocusSession } from "../../shell/window-events.js";

/** The sessions whose page is on the screen, each with what brings its shells to the front. */
const pages = new Map<string, () => void>();
/** Wanted while its session's page was not there. */
let waiting: string | null = null;

/** For a notice that asks for something to be typed there. Its reader may have gone to another screen. */
export function openShell(sessionId: string): void {
  const show = pages.get(sessionId);
  if (!show) {
    waiting = sessionId;
    openFocusSession(sessionId);
  } else show();
}

/** For a session's page. */
export function useShellOpener(sessionId: string, onOpen: () => void): void {
  const show = useEffectEvent(onOpen);
  useEffect(() => {
    pages.set(sessionId, () => show());
    if (waiting === sessionId) show();
    waiting = null;
    return () => void pages.delete(sessionId);
  }, [sessionId]);
}
