import { isDocumentationOpen } from "../../shell/documentation.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { isHelpMode, setHelpMode, toggleHelpMode } from "./help-mode-flag.js";

/** Closes the open explanation; false when there is none. */
type CloseExplanation = () => boolean;

let closeExplanation: CloseExplanation = () => false;

/** Returns the function that takes it back. */
export function onHelpEscape(close: CloseExplanation): () => void {
  closeExplanation = close;
  return () => {
    closeExplanation = () => false;
  };
}

/** One thing for each press: first the open explanation, then help mode. */
export function leaveHelp(): void {
  if (!closeExplanation()) setHelpMode(false);
}

/**
 * Help mode's own keys, before anything else on the page: a focused terminal would send Escape to its agent, which then
 * stops its work. Returns the function that ends it.
 */
export function listenForHelpKeys(): () => void {
  /** Until it is let go, the key that ended help mode does nothing else. */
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
