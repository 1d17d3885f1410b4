import { classifyTerminalClipboardKey } from "../../kit/terminal-clipboard-key.js";
import { isSettingsShortcut } from "../shortcuts.js";

type KeyPress = Parameters<typeof isSettingsShortcut>[0];

/** Which keys mean copy and paste; all others go to the program. */
export const terminalKeyAction = classifyTerminalClipboardKey;

/** Tab goes to the program. No program gets this one, and on some keyboards it takes Shift. */
export function isLeaveKey({ key, ctrlKey, metaKey, altKey, type }: KeyPress): boolean {
  return key === "." && (ctrlKey || metaKey) && !altKey && (!type || type === "keydown");
}

/** Search in the files beside the terminal. By its place on the keyboard, as there. */
export function isSearchKey({ code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  return code === "KeyF" && shiftKey && (ctrlKey || metaKey) && !altKey;
}

/** What the page keeps for itself while the bottom panel has the keyboard: the key that folds it, and the settings. */
export function isAppShortcutKey(event: KeyPress): boolean {
  const isFold =
    (event.ctrlKey || event.metaKey) &&
    !event.shiftKey &&
    !event.altKey &&
    event.key.toLowerCase() === "j" &&
    (!event.type || event.type === "keydown");
  return isFold || isSettingsShortcut(event);
}
