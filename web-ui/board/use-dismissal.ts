import { useState } from "react";

const DISMISSED = "1";

/** Whether a notice was put away: until the browser closes, or for good. A storage that can't be used forgets it. */
export function useDismissal(key: string, storageName: "localStorage" | "sessionStorage") {
  const [isDismissed, setDismissed] = useState(() => {
    try {
      return globalThis[storageName].getItem(key) === DISMISSED;
    } catch {
      return false;
    }
  });
  const dismiss = () => {
    setDismissed(true);
    try {
      globalThis[storageName].setItem(key, DISMISSED);
    } catch {
      // Full or forbidden.
    }
  };
  return [isDismissed, dismiss] as const;
}
