import { useEffect } from "react";
import { byItself, server } from "../../kit/rpc.js";

const EVERY_MS = 60_000;

/** Events that only a user causes. "scroll" isn't one of them, because a terminal's output scrolls too. */
const SIGNS = ["keydown", "pointerdown", "wheel"] as const;

/** Keeps a session's timer running while the user is reading or typing, even if the agent is idle. */
export function useWorkSigns(sessionId: string, isCounting: boolean): void {
  useEffect(() => {
    if (!isCounting) return;
    let reportedAt = Number.NEGATIVE_INFINITY;
    const report = () => {
      if (performance.now() - reportedAt < EVERY_MS) return;
      reportedAt = performance.now();
      server.focus.noteUser.mutate({ sessionId }, byItself).catch(() => {
        // Don't try again, because the next event after a minute is reported too, and such a short gap still counts as
        // work.
      });
    };
    for (const sign of SIGNS) window.addEventListener(sign, report, { capture: true, passive: true });
    return () => {
      for (const sign of SIGNS) window.removeEventListener(sign, report, { capture: true });
    };
  }, [sessionId, isCounting]);
}
