import { useEffect } from "react";
import { byItself, server } from "../../kit/rpc.js";

const EVERY_MS = 60_000;

/** Events that only a user causes. "scroll" isn't one of them, because a terminal's output scrolls too. */
const SIGNS = ["keydown", "pointerdown", "wheel"] as const;

/** Keeps a session's timer running while the user is reading or typing, even if the agent is idle. */
export function useWorkSigns(sessionId: string, isCounting: boolean): void {
  useEffect(() => {
    if (!isCounting) return;
    let toldAt = Number.NEGATIVE_INFINITY;
    const tell = () => {
      if (performance.now() - toldAt < EVERY_MS) return;
      toldAt = performance.now();
      server.focus.noteUser.mutate({ sessionId }, byItself).catch(() => {
        // Don't try again, because the next event after a minute is reported too, and such a short gap still counts as
        // work.
      });
    };
    for (const sign of SIGNS) window.addEventListener(sign, tell, { capture: true, passive: true });
    return () => {
      for (const sign of SIGNS) window.removeEventListener(sign, tell, { capture: true });
    };
  }, [sessionId, isCounting]);
}
