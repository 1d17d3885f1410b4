import { isObject } from "../../common/json.js";

/** Returns a text from the browser's storage. Null if there is no text or no storage. */
export function readStored(key: string): string | null {
  try {
    return globalThis.localStorage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/**
 * Returns the value of a stored JSON text. Undefined if the text is missing or damaged. The caller must check the
 * value's shape, because anybody can change it.
 */
export function readStoredJson(key: string): unknown {
  const text = readStored(key);
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Stores a text in the browser. If that fails, the user's choice only lasts until the page is loaded again. */
export function writeStored(key: string, text: string): void {
  try {
    globalThis.localStorage?.setItem(key, text);
  } catch {
    // The storage is full or forbidden.
  }
}

/**
 * Returns a text that each window keeps for itself, such as the session that it shows. After a reload, a window finds
 * its own text. A new window starts with the text that any window wrote last. Null or empty if there is none.
 */
export function readOwnStored(key: string): string | null {
  const own = readOfWindow(key);
  if (own !== null) return own;
  // Keep the text even if it is empty, so that this window ignores what other windows write from now on.
  const last = readStored(key);
  keepForWindow(key, last ?? "");
  return last;
}

export function writeOwnStored(key: string, text: string): void {
  writeStored(key, text);
  keepForWindow(key, text);
}

function readOfWindow(key: string): string | null {
  try {
    return globalThis.sessionStorage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

function keepForWindow(key: string, text: string): void {
  try {
    globalThis.sessionStorage?.setItem(key, text);
  } catch {
    // The storage is full or forbidden.
  }
}

/**
 * Removes the text, so that new windows start without one. This window keeps an empty text of its own, so that it
 * ignores what other windows write later.
 */
export function forgetOwnStored(key: string): void {
  writeOwnStored(key, "");
  try {
    globalThis.localStorage?.removeItem(key);
  } catch {
    // The storage is forbidden.
  }
}

const NOTHING: Readonly<Record<string, unknown>> = {};

/**
 * Returns the object in a stored text. For a missing or damaged text, it is always the same empty object, because a new
 * one at each read would make React render endlessly.
 */
export function recordOf(text: string | null): Readonly<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(text ?? "");
    return isObject(value) ? value : NOTHING;
  } catch {
    return NOTHING;
  }
}

/**
 * Calls the listener when another window changes the key, and when `notifyStored` is called in this window. Returns the
 * function that removes the listener.
 */
export function onStored(key: string, listener: () => void): () => void {
  // The key is null if the whole storage was cleared.
  const onStorage = (event: StorageEvent) => (event.key === key || event.key === null) && listener();
  window.addEventListener("storage", onStorage);
  return () => window.removeEventListener("storage", onStorage);
}

/** Informs the listeners of this window, because browsers only inform the other windows. */
export function notifyStored(key: string): void {
  window.dispatchEvent(new StorageEvent("storage", { key }));
}
