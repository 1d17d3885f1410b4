import { useEffect, useEffectEvent } from "react";
import { isForThePage } from "../shell/page-keys.js";
import { isEditableTarget, isNewTaskShortcut } from "../shell/shortcuts.js";

interface BoardKeys {
  newTask: () => void;
  search: () => void;
  startAll: () => void;
}

/** Handles the board's keys in the whole window, except for keys that a dialog, a menu or a terminal needs. */
export function useBoardKeys(keys: BoardKeys): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!isForThePage(event)) return;
    const command = commandOf(event);
    if (!command) return;
    event.preventDefault();
    keys[command]();
  });
  useEffect(() => {
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
}

function commandOf(event: KeyboardEvent): keyof BoardKeys | null {
  if (isNewTaskShortcut(event)) return "newTask";
  // Ignore Ctrl with Alt, because this types a character on some keyboards.
  if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return null;
  if (event.key.toLowerCase() === "f") return "search";
  return event.key.toLowerCase() === "b" && !isEditableTarget(event.target) ? "startAll" : null;
}
