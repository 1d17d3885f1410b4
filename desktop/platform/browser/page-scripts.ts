/** What the platform puts into each new document before the page's own code runs. */

/**
 * The request of a new window could get out before that window is refused: of one that a script opens, and of a link
 * that is clicked with the middle button or a key held.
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

export const MENU_WORLD = "plenara-menu";
export const MENU_CALL = "showMenu";

/** Calls us when Alt is pressed and released alone: with other keys it belongs to the page and its terminals. */
export const MENU_KEY = `(() => {
  let isAlone = false;
  const other = () => { isAlone = false; };
  addEventListener("keydown", (event) => { isAlone = event.key === "Alt" && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey; }, true);
  addEventListener("keyup", (event) => {
    if (event.key === "Alt" && isAlone) ${MENU_CALL}("");
    isAlone = false;
  }, true);
  for (const name of ["pointerdown", "wheel", "blur"]) addEventListener(name, other, true);
})();`;

export const answerEvent = (binding: string) => `${binding}-answer`;

/** Gives the page its functions, and hides behind them the one way by which they reach us. */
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
