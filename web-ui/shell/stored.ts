import { isObject } from "../../common/json.js";

/** A text of the browser's storage; null when there is none, or no storage. */
export function readStored(key: string): string | null {
  try {
    return globalThis.localStorage?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** Undefined for what is missing or damaged. The caller judges the shape: anybody can write there. */
export function readStoredJson(key: string): unknown {
  const text = readStored(key);
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Without storage, the choice lasts until the page reloads. */
export function writeStored(key: string, text: string): void {
  try {
    globalThis.localStorage?.setItem(key, text);
  } catch {
    // Full or forbidden.
  }
}

/**
 * What each window keeps for itself, as which session it shows: a reload finds the window's own text, and a new window
 * begins with what any of them wrote last. Null or empty when there is none.
 */
export function readOwnStored(key: string): string | null {
  const own = readOfWindow(key);
  if (own !== null) return own;
  // Kept also when there is nothing: what other windows write from now on is theirs.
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
    // Full or forbidden.
  }
}

/** The window itself then reads the empty text: another one may write its own for new windows. */
export function forgetOwnStored(key: string): void {
  writeOwnStored(key, "");
  try {
    globalThis.localStorage?.removeItem(key);
  } catch {
    // Forbidden.
  }
}

const NOTHING: Readonly<Record<string, unknown>> = {};

/**
 * The object that a stored text holds. It is one and the same for every damaged or missing text: a new one at each read
 * would make React draw without end.
 */
export function recordOf(text: string | null): Readonly<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse(text ?? "");
    return isObject(value) ? value : NOTHING;
  } catch {
    return NOTHING;
  }
}

/** Hears when another window changes a key, or this one by `tellStored`. Returns the function that ends it. */
export function onStored(key: string, listener: () => void): () => void {
  // A key of null: the whole storage was emptied.
  const onStorage = (event: StorageEvent) => (event.key === key || event.key === null) && listener();
  window.addEventListener("storage", onStorage);
  return () => window.removeEventListener("storage", onStorage);
}

/** Browsers tell only the other windows. */
export function tellStored(key: string): void {
  window.dispatchEvent(new StorageEvent("storage", { key }));
}
