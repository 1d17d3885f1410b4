import { useEffect, useRef, useState } from "react";
import { topmostModal } from "../../kit/layer.js";

const QUIET_MS = 3000;
const CHECK_MS = 500;

/**
 * For a dialog that opens by itself. Returns true once the user hasn't typed for a while and no other dialog is open.
 * Then stays true as long as the dialog is wanted.
 */
export function useQuietMoment(isWanted: boolean): boolean {
  const typedAt = useRef(Number.NEGATIVE_INFINITY);
  const [isQuiet, setQuiet] = useState(false);
  if (!isWanted && isQuiet) setQuiet(false);

  // Runs even before the dialog is wanted, because the user may already be typing at that moment.
  useEffect(() => {
    const note = () => {
      typedAt.current = performance.now();
    };
    // Listens in the capture phase, because terminals don't let their keys bubble up.
    window.addEventListener("keydown", note, true);
    window.addEventListener("input", note, true);
    return () => {
      window.removeEventListener("keydown", note, true);
      window.removeEventListener("input", note, true);
    };
  }, []);

  useEffect(() => {
    if (!isWanted || isQuiet) return;
    const check = () => {
      if (performance.now() - typedAt.current >= QUIET_MS && !topmostModal()) setQuiet(true);
    };
    check();
    const timer = setInterval(check, CHECK_MS);
    return () => clearInterval(timer);
  }, [isWanted, isQuiet]);
  return isWanted && isQuiet;
}
