/** Returns the browser's `localStorage`. Null if the browser refuses access to it. */
export function pageStorage(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}
