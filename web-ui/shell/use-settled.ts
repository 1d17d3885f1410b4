import { useEffect, useState } from "react";

const TYPING_PAUSE_MS = 300;

/** Returns the text as it was when the user last paused typing, for searches that ask the server. */
export function useSettled(text: string): string {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return settled;
}
