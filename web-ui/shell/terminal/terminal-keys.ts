import { letterOf } from "../../kit/letter-of.js";
import { classifyTerminalClipboardKey } from "../../kit/terminal-clipboard-key.js";
import { isSettingsShortcut } from "../shortcuts.js";

type KeyPress = Parameters<typeof isSettingsShortcut>[0];

/** Decides which keys copy and paste. All others go to the program. */
export const terminalKeyAction = classifyTerminalClipboardKey;

/**
 * Checks for the key that leaves a terminal, which is needed because Tab goes to the program. Programs don't miss this
 * key, because terminals don't send it to them. Ignores Shift, because some keyboards need it to type a dot.
 */
export function isLeaveKey({ key, ctrlKey, metaKey, altKey, type }: KeyPress): boolean {
  return key === "." && (ctrlKey || metaKey) && !altKey && (!type || type === "keydown");
}

/** Checks for the key that searches the files next to the terminal. */
export function isSearchKey(event: KeyboardEvent): boolean {
  return letterOf(event) === "f" && event.shiftKey && (event.ctrlKey || event.metaKey) && !event.altKey;
}

/**
 * Whether the page keeps this key while the bottom panel has the focus. It only keeps the keys that collapse the panel
 * and open the settings.
 */
export function isAppShortcutKey(event: KeyPress): boolean {
  const isFold =
    (event.ctrlKey || event.metaKey) &&
    !event.shiftKey &&
    !event.altKey &&
    event.key.toLowerCase() === "j" &&
    (!event.type || event.type === "keydown");
  return isFold || isSettingsShortcut(event);
}
