import { useState } from "react";
import { Button } from "../../kit/button.js";
import { readStored, writeStored } from "../stored.js";

const KEY = "vintrel:terminalScreenReader";

/**
 * Returns whether the screen reader mode is on, and a function to change that. The choice is stored in the browser,
 * because a page can't detect a screen reader.
 */
export function useReadAloud(): [boolean, (isOn: boolean) => void] {
  const [isOn, setOn] = useState(() => readStored(KEY) === "1");
  return [
    isOn,
    (next) => {
      writeStored(KEY, next ? "1" : "0");
      setOn(next);
    },
  ];
}

/**
 * Lets the user turn on the screen reader mode, which isn't always on because it slows down every line. Only visible to
 * users who reach it by keyboard.
 */
export function ReadAloudSwitch({ isOn, onChange }: { isOn: boolean; onChange: (isOn: boolean) => void }) {
  return (
    <Button
      type="button"
      size="sm"
      aria-pressed={isOn}
      onClick={() => onChange(!isOn)}
      className="sr-only focus:not-sr-only focus:absolute focus:top-2 focus:left-2 focus:z-10 focus:bg-elev focus:px-2.5 focus:py-1"
    >
      Screen reader mode
    </Button>
  );
}
