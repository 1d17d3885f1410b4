/** Scripts that the platform adds to each new document, before the page's own code runs. */

/**
 * Prevents new windows, because their first request could be sent before we refuse them. They can come from a script,
 * or from a link that is clicked with the middle button or a modifier key.
 */
export const NO_NEW_WINDOWS = `(() => {
  Object.defineProperty(window, "open", { value: () => null });
  const stay = (event) => {
    const { button, ctrlKey, metaKey, shiftKey } = event;
    const isBeside = button === 1 || ctrlKey || metaKey || shiftKey;
    if (isBeside && event.composedPath().some((node) => node.href)) event.preventDefault();
  };
  for (const name of ["click", "auxclick"]) addEventListener(name, stay);
})();`;

/** A JavaScript world of our own, which the page can't reach. */
export const OWN_WORLD = "plenara";
export const MENU_CALL = "showMenu";

/**
 * Handles the application's own keys. Alt opens the menu if it is pressed and released alone. If other keys are pressed
 * with it, they all belong to the page and its terminals. In a text field, Ctrl+W doesn't close the window, because
 * many users delete a word with it.
 */
export const OWN_KEYS = `(() => {
  let isAlone = false;
  /** Shows whether the user has moved the window with Alt and the mouse, because the page gets no event for that. */
  const bounds = () => [screenX, screenY, outerWidth, outerHeight].join();
  let boundsBefore = "";
  const other = () => { isAlone = false; };
  const isMac = navigator.platform.startsWith("Mac");
  const own = { lastKey: -Infinity, overlay: null };
  globalThis.plenara = own;
  /** Returns the state of the top page. Keys that are pressed in a frame must also reach an overlay on the top page. */
  const ofPage = () => {
    try {
      return top.plenara ?? own;
    } catch {
      return own;
    }
  };
  addEventListener("keydown", (event) => {
    if (!event.isTrusted) return;
    const { key, ctrlKey, shiftKey, altKey, metaKey } = event;
    const page = ofPage();
    page.lastKey = Date.now();
    isAlone = key === "Alt" && !event.repeat && !ctrlKey && !shiftKey && !metaKey;
    if (isAlone) boundsBefore = bounds();
    page.overlay?.takeKey(event);
    const [target] = event.composedPath();
    // Ctrl+W would close the window, but many users delete a word with it. This listener runs last, so that an editor
    // can handle the key first.
    if (key.toLowerCase() === "w" && ctrlKey && !shiftKey && !altKey && !isMac && target.matches?.(":read-write"))
      target.addEventListener("keydown", (event) => event.preventDefault(), { once: true });
  }, true);
  addEventListener("keyup", (event) => {
    if (event.key === "Alt" && isAlone && bounds() === boundsBefore) {
      const { overlay } = ofPage();
      overlay?.close();
      if (!overlay?.isMenu) ${MENU_CALL}("");
    }
    isAlone = false;
  }, true);
  for (const name of ["pointerdown", "wheel", "blur"]) addEventListener(name, other, true);
})();`;

export const POSITION_CALL = "tellPlace";

/** Reports when the window has another size, and its position when the page ends. */
export const WATCH_POSITION = `(() => {
  if (window !== top) return;
  addEventListener("resize", () => ${POSITION_CALL}(""));
  addEventListener("pagehide", () => {
    ${POSITION_CALL}(JSON.stringify({ left: screenX, top: screenY, width: outerWidth, height: outerHeight }));
  });
})();`;

export const answerEvent = (binding: string) => `${binding}-answer`;

/** Returns a script that gives the page the functions in `calls`, and hides the binding through which they reach us. */
export function bridgeScript(binding: string, name: string, calls: readonly string[]): string {
  return `(() => {
  const send = window[${JSON.stringify(binding)}];
  delete window[${JSON.stringify(binding)}];
  if (!send) return;
  const waiting = new Map();
  let last = 0;
  addEventListener(${JSON.stringify(answerEvent(binding))}, ({ detail: { id, ok, answer } }) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (ok) call?.resolve(answer);
    else call?.reject(new Error("The call failed."));
  });
  const bridge = {};
  for (const name of ${JSON.stringify(calls)}) {
    bridge[name] = Object.freeze(() => new Promise((resolve, reject) => {
      last += 1;
      waiting.set(last, { resolve, reject });
      send(JSON.stringify({ id: last, call: name }));
    }));
  }
  Object.defineProperty(window, ${JSON.stringify(name)}, { value: Object.freeze(bridge) });
})();`;
}
