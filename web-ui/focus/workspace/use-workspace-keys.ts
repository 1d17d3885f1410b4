import { useEffect, useEffectEvent } from "react";
import { topmostModal } from "../../kit/layer.js";
import { letterOf } from "../../kit/letter-of.js";
import { useEditorKeymap } from "../../theme/editor-settings-hooks.js";

const DOUBLE_PRESS_MS = 400;

interface WorkspaceKeys {
  quickOpen: () => void;
  search: () => void;
  save: () => void;
  /** Closes the active tab. Returns false if there is none. */
  closeTab: () => boolean;
  format: () => boolean;
}

/** Handles the workspace's keys, wherever the focus is. Ignores what is typed with AltGr. */
export function useWorkspaceKeys(keys: WorkspaceKeys): void {
  const scheme = useEditorKeymap().keys;
  const press = useEffectEvent((event: KeyboardEvent): boolean => {
    const { code, ctrlKey, metaKey, altKey, shiftKey } = event;
    const letter = letterOf(event);
    if (event.getModifierState("AltGraph") || topmostModal()) return false;
    const mod = ctrlKey || metaKey;
    const run = (action: () => unknown) => action() !== false;
    // Only the desktop window leaves us this key. In an editor, it has already prevented that the window closes.
    if (scheme === "default" && mod && !altKey && !shiftKey && letter === "w" && !isInField(event.target)) {
      return run(keys.closeTab);
    }
    if (event.defaultPrevented) return false;
    if (scheme === "jetbrains") {
      if (mod && !altKey && ((letter === "n" && shiftKey) || (letter === "e" && !shiftKey))) {
        return run(keys.quickOpen);
      }
      if (ctrlKey && code === "F4") return run(keys.closeTab);
      if (mod && altKey && !shiftKey && letter === "l") return run(keys.format);
    }
    if (!mod || altKey) return false;
    // With Shift, the browser would print the page. Other editors show their commands then.
    if (letter === "p") return shiftKey || run(keys.quickOpen);
    if (letter === "f" && shiftKey) return run(keys.search);
    return letter === "s" && run(keys.save);
  });
  const quickOpen = useEffectEvent(() => scheme === "jetbrains" && !topmostModal() && keys.quickOpen());

  useEffect(() => {
    let lastShift = 0;
    const onKeyDown = (event: KeyboardEvent) => {
      const isLoneShift = event.key === "Shift" && !event.ctrlKey && !event.metaKey && !event.altKey;
      if (!isLoneShift) lastShift = 0;
      else if (!event.repeat) {
        const now = event.timeStamp;
        if (lastShift > 0 && now - lastShift <= DOUBLE_PRESS_MS) {
          lastShift = 0;
          quickOpen();
        } else lastShift = now;
      }
      if (press(event)) event.preventDefault();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
}

function isInField(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches("input, textarea");
}
