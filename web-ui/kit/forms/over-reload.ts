import { isObject, type JsonObject, parseJson } from "../../../common/json.js";

/**
 * Keeps what a page would lose in a reload. It lies in the browser's storage no longer than that takes, since some of
 * it may be a password or a key. Gives what the page before this one left.
 */
export function keepOverReload(key: string, read: () => object): JsonObject {
  if (typeof window !== "undefined") {
    window.addEventListener("pagehide", () => store(key, read()));
    // A browser may show the very same page again.
    window.addEventListener("pageshow", ({ persisted }) => persisted && take(key));
  }
  return take(key);
}

function store(key: string, value: object): void {
  try {
    sessionStorage.setItem(key, JSON.stringify(value));
  } catch {
    // Full or forbidden.
  }
}

function take(key: string): JsonObject {
  try {
    const stored = parseJson(globalThis.sessionStorage?.getItem(key) ?? "");
    globalThis.sessionStorage?.removeItem(key);
    return isObject(stored) ? stored : {};
  } catch {
    return {};
  }
}
