import type { Tab } from "./browser.js";
import { OWN_WORLD } from "./page-scripts.js";

/** A menu or a question of ours that is drawn on top of the page, not in a window of its own. */
export interface Overlay {
  /** Must contain a button for each answer. Text from elsewhere must already be escaped. */
  html: string;
  style: string;
  /**
   * Whether this is a menu. A menu appears at once, and closes as soon as the user does something else. A question only
   * appears once the user has stopped typing.
   */
  isMenu: boolean;
}

/** A question only appears after the user has pressed no key for this long. */
const QUIET_MS = 10_000;

/**
 * Shows an overlay and returns the index of the pressed button. Null if the user closed the overlay or just continued
 * typing. Throws if the page is left in the meantime.
 */
export async function showOverlay(tab: Tab, overlay: Overlay): Promise<number | null> {
  const world = { frameId: tab.target, worldName: OWN_WORLD };
  const { executionContextId } = await tab.send("Page.createIsolatedWorld", world);
  const { result, exceptionDetails } = await tab.send("Runtime.evaluate", {
    expression: `(${SHOW})(${JSON.stringify(overlay)})`,
    contextId: executionContextId,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error("The page could not be displayed.");
  const { value } = Object(result);
  return typeof value === "number" ? value : null;
}

/**
 * Runs in the page, because a separate window would take the keyboard from a user who is typing, and keys would get
 * lost until its page has loaded. Here the page's field keeps the focus until the user chooses a button. Until then,
 * most keys go to that field and close the overlay.
 */
const SHOW = `async ({ html, style, isMenu }) => {
  const steps = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1, Tab: 1 };
  const modifiers = ["Alt", "AltGraph", "CapsLock", "Control", "Fn", "Meta", "NumLock", "Shift"];

  const quiet = () => new Promise((resolve) => {
    const comeBack = () => {
      // Wait again, because the user comes back to press or click something that they saw in the window before.
      plenara.lastKey = Date.now();
      look();
    };
    const look = () => {
      const left = plenara.lastKey + ${QUIET_MS} - Date.now();
      if (!document.hasFocus()) addEventListener("focus", comeBack, { once: true });
      else if (left > 0) setTimeout(look, left);
      else resolve();
    };
    look();
  });
  if (!isMenu) await quiet();

  plenara.overlay?.close();
  const host = document.createElement("div");
  const root = host.attachShadow({ mode: "open" });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(style);
  root.adoptedStyleSheets = [sheet];
  root.innerHTML = html;
  host.popover = "manual";
  document.documentElement.append(host);
  host.showPopover();

  const buttons = [...root.querySelectorAll("button")];
  const before = document.activeElement;
  return new Promise((resolve) => {
    const listening = new AbortController();
    const { signal } = listening;
    const close = (answer = null) => {
      if (signal.aborted) return;
      listening.abort();
      plenara.overlay = null;
      const hadFocus = document.activeElement === host;
      host.remove();
      if (hadFocus) before?.focus({ preventScroll: true });
      resolve(answer);
    };

    /** Handles a key before the page's listeners do. */
    const takeKey = (event) => {
      const { key, shiftKey } = event;
      if (modifiers.includes(key)) return;
      const keep = () => {
        event.preventDefault();
        event.stopImmediatePropagation();
      };
      const at = buttons.indexOf(root.activeElement);
      const isPlain = !event.ctrlKey && !event.altKey && !event.metaKey;
      const step = isPlain && (key === "Tab" && shiftKey ? -1 : steps[key]);
      if (key === "Escape") {
        keep();
        close();
      } else if (step) {
        keep();
        buttons.at(at < 0 ? Math.min(step, 0) : (at + step) % buttons.length).focus();
      } else if (at >= 0) {
        // Enter and the space bar press the button that has the focus. The browser does that by itself.
        if (key === "Enter" || key === " ") return event.stopImmediatePropagation();
        if (!isMenu && isPlain && key.length === 1) {
          // The user is typing into the page's field, and the Tab or arrow key before was meant for it, too. So the field
          // gets this letter, but the page's shortcuts don't.
          event.stopImmediatePropagation();
          return close();
        }
        keep();
        const end = { Home: 0, End: -1 }[key];
        if (end !== undefined) buttons.at(end).focus();
        const rest = [...buttons.slice(at + 1), ...buttons.slice(0, at + 1)];
        if (isMenu && isPlain) rest.find(({ textContent }) => textContent.toLowerCase().startsWith(key.toLowerCase()))?.focus();
      } else if (key === "Enter") {
        // The user hasn't chosen a button. Ignore the key, because in a terminal it could answer an agent's question.
        keep();
      } else {
        close();
        // Don't let the space bar press a button of the page that has the focus.
        if (key === " " && !document.activeElement?.matches(":read-write, iframe")) keep();
      }
    };
    plenara.overlay = { isMenu, close, takeKey };

    // Otherwise the click would change the page's selection and focus.
    root.addEventListener("mousedown", (event) => event.preventDefault());
    for (const [index, button] of buttons.entries()) {
      button.addEventListener("click", ({ isTrusted }) => isTrusted && close(index));
    }
    if (!isMenu) return;
    /** Where the pointer was when the menu opened. Browsers also send an event if it hasn't moved. */
    let firstPosition = "";
    root.addEventListener("pointermove", ({ screenX, screenY, target }) => {
      const position = screenX + " " + screenY;
      firstPosition ||= position;
      if (position !== firstPosition) target.closest("button")?.focus();
    });
    addEventListener("pointerdown", (event) => event.composedPath().includes(host) || close(), { capture: true, signal });
    addEventListener("blur", () => close(), { signal });
  });
}`;
