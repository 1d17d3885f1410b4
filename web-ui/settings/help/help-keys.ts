import { isDocumentationOpen } from "../../shell/documentation.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { isHelpMode, setHelpMode, toggleHelpMode } from "./help-mode-flag.js";

/** Closes the open explanation. False if there is none. */
type CloseExplanation = () => boolean;

let closeExplanation: CloseExplanation = () => false;

/** Sets the function that closes the open explanation. Returns a function that removes it again. */
export function onHelpEscape(close: CloseExplanation): () => void {
  closeExplanation = close;
  return () => {
    closeExplanation = () => false;
  };
}

/** Closes the open explanation. If there is none, switches off help mode. */
export function leaveHelp(): void {
  if (!closeExplanation()) setHelpMode(false);
}

/**
 * Handles help mode's keys before anything else on the page does. Otherwise a focused terminal would send Escape to its
 * agent, which would stop working. Returns a function that removes the listeners.
 */
export function listenForHelpKeys(): () => void {
  /**
   * Whether the user still holds Escape after it was handled here. Until they release the key, it must do nothing else.
   */
  let isEscapeHeld = false;
  const swallow = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.isComposing) return;
    if (event.key === "Escape") {
      if (event.repeat && isEscapeHeld) return swallow(event);
      isEscapeHeld = isHelpMode();
      if (!isEscapeHeld) return;
      swallow(event);
      leaveHelp();
    } else if (event.key === "?" && !event.repeat && !event.ctrlKey && !event.metaKey) {
      if (isEditableTarget(event.target) || isDocumentationOpen()) return;
      swallow(event);
      toggleHelpMode();
    }
  };
  const onKeyUp = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !isEscapeHeld) return;
    isEscapeHeld = false;
    swallow(event);
  };
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener("keyup", onKeyUp, true);
  return () => {
    window.removeEventListener("keydown", onKeyDown, true);
    window.removeEventListener("keyup", onKeyUp, true);
  };
}
