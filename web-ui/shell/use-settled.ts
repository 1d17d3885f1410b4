import { useEffect, useState } from "react";

const TYPING_PAUSE_MS = 300;

/** A text as it was when somebody last paused in typing: for a search that asks the server. */
export function useSettled(text: string): string {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return settled;
}
