type KeyPress = Pick<KeyboardEvent, "key" | "ctrlKey" | "shiftKey" | "altKey" | "metaKey"> & {
  type?: string;
};

/**
 * Returns whether a key means copy or paste in a terminal on Windows and Linux. Control+C without a selection and
 * Control+V are control characters there, so they return null. Always null on macOS, where the browser itself handles
 * the keys for copy and paste.
 */
export function classifyTerminalClipboardKey(
  event: KeyPress,
  { isMac, hasSelection }: { isMac: boolean; hasSelection: boolean },
): "copy" | "paste" | null {
  if (isMac || event.altKey || event.metaKey || (event.type && event.type !== "keydown")) return null;
  const modifiers = `${event.ctrlKey ? "ctrl+" : ""}${event.shiftKey ? "shift+" : ""}`;
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  switch (modifiers + key) {
    case "ctrl+shift+c":
    case "ctrl+Insert":
      return "copy";
    case "ctrl+c":
      return hasSelection ? "copy" : null;
    case "ctrl+shift+v":
    case "shift+Insert":
      return "paste";
    default:
      return null;
  }
}
