import { useEffect, useEffectEvent } from "react";
import { isForThePage } from "../../shell/page-keys.js";
import { isEditableTarget } from "../../shell/shortcuts.js";

export interface EditorCommands {
  undo: () => void;
  redo: () => void;
  duplicate: () => void;
  remove: () => void;
}

/** Handles the editor's keys on the whole page, unless the user is typing or something is open on top of the editor. */
export function useEditorKeys(commands: EditorCommands): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!isForThePage(event) || isEditableTarget(event.target) || isInPopUp(event.target)) return;
    const command = commandOf(event);
    // Ignore the Delete key in a long select. It is a button and doesn't count as a field, so the key would remove the
    // node whose type the user is choosing.
    if (!command || (command === "remove" && isSelect(event.target))) return;
    event.preventDefault();
    commands[command]();
  });
  useEffect(() => {
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, []);
}

/** Whether the element is in a list or small form on top of the page. */
function isInPopUp(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[role="listbox"], [role="dialog"]') !== null;
}

function isSelect(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[role="combobox"]') !== null;
}

function commandOf(event: KeyboardEvent): keyof EditorCommands | null {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (altKey) return null;
  if (!ctrlKey && !metaKey) return key === "Delete" || key === "Backspace" ? "remove" : null;
  if (key.toLowerCase() === "z") return shiftKey ? "redo" : "undo";
  return key.toLowerCase() === "d" && !shiftKey ? "duplicate" : null;
}
