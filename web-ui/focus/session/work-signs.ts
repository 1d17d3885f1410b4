import { useEffect } from "react";
import { byItself, server } from "../../kit/rpc.js";

const EVERY_MS = 60_000;

/** What a user does. Not "scroll": a terminal's output scrolls, too. */
const SIGNS = ["keydown", "pointerdown", "wheel"] as const;

/** Keeps a session's time running while somebody reads or writes in it, also when its agent rests. */
export function useWorkSigns(sessionId: string, isCounting: boolean): void {
  useEffect(() => {
    if (!isCounting) return;
    let toldAt = Number.NEGATIVE_INFINITY;
    const tell = () => {
      if (performance.now() - toldAt < EVERY_MS) return;
      toldAt = performance.now();
      server.focus.noteUser.mutate({ sessionId }, byItself).catch(() => {
        // The next sign is told as well, and a short gap counts as work.
      });
    };
    for (const sign of SIGNS) window.addEventListener(sign, tell, { capture: true, passive: true });
    return () => {
      for (const sign of SIGNS) window.removeEventListener(sign, tell, { capture: true });
    };
  }, [sessionId, isCounting]);
}
