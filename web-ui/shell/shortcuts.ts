/** The shortcuts as the user reads them. They always say "Ctrl", but Cmd works as well. */
export const shortcutList: readonly { label: string; keys: readonly string[] }[] = [
  { label: "New task", keys: ["C"] },
  { label: "Start all tasks in Backlog", keys: ["Ctrl", "B"] },
  { label: "Find a card", keys: ["Ctrl", "F"] },
  { label: "Link a task to another", keys: ["Ctrl", "click"] },
  { label: "Settings", keys: ["Ctrl", "Shift", "S"] },
  { label: "Fold the sidebar", keys: ["Ctrl", "\\"] },
  { label: "Toggle git view", keys: ["Ctrl", "G"] },
  { label: "Toggle terminal", keys: ["Ctrl", "J"] },
  { label: "Leave a terminal", keys: ["Ctrl", "."] },
  { label: "Help mode", keys: ["?"] },
];

/** The fields of a key press that the functions below need. */
type KeyPress = Pick<
  KeyboardEvent,
  "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "repeat" | "defaultPrevented" | "target"
> & { type?: string };

/**
 * Checks whether the user can type in this element. If so, the page ignores single keys. Also works for an element of
 * another window.
 */
export function isEditableTarget(target: EventTarget | null): boolean {
  if (!target || !("tagName" in target)) return false;
  if ("isContentEditable" in target && target.isContentEditable === true) return true;
  return ["INPUT", "TEXTAREA", "SELECT"].includes(String(target.tagName));
}

export function isNewTaskShortcut(
  event: KeyPress,
  page: { querySelector(selector: string): unknown } = document,
): boolean {
  return (
    isKeyDown(event) &&
    event.key.toLowerCase() === "c" &&
    !event.ctrlKey &&
    !event.metaKey &&
    !event.altKey &&
    !event.repeat &&
    !event.defaultPrevented &&
    !isEditableTarget(event.target) &&
    !page.querySelector('[role="dialog"]')
  );
}

export function isSettingsShortcut(event: KeyPress): boolean {
  return (
    isKeyDown(event) &&
    (event.ctrlKey || event.metaKey) &&
    event.shiftKey &&
    !event.altKey &&
    event.key.toLowerCase() === "s"
  );
}

function isKeyDown({ type }: KeyPress): boolean {
  return !type || type === "keydown";
}
