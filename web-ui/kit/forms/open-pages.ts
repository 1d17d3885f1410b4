import { pageStorage } from "../page-storage.js";

/**
 * The beginning of the keys under which open pages keep a copy of their unsaved texts, in case they crash. Each page
 * has its own key.
 */
const KEY = "plenara:open:";
const COPY_MS = 2000;

const ownKey = `${KEY}${Math.random().toString(36).slice(2)}`;
let copied: string | null = null;
/** Whether the page has closed. `UnsavedStorage` then keeps its texts, so its timer must not copy them again. */
let hasLeft = false;
if (typeof window !== "undefined") window.addEventListener("pageshow", () => (hasLeft = false));

/** Stores the copy; an empty `text` removes it. Returns false if the browser refuses. */
function copy(text: string): boolean {
  if (hasLeft || text === (copied ?? "")) return true;
  try {
    const storage = pageStorage();
    if (text) storage?.setItem(ownKey, text);
    else storage?.removeItem(ownKey);
    copied = storage && text;
    return storage !== null;
  } catch {
    return false;
  }
}

/** Removes the copy when the page closes normally, because `UnsavedStorage` then keeps the texts. */
export function dropCopy(): void {
  copy("");
  hasLeft = true;
}

/**
 * Keeps a copy of unsaved texts in case the page crashes, is killed or the power fails. The page holds a lock for as
 * long as it runs, so a copy whose lock is free is from a crashed page. `read` returns what is unsaved. Returns a
 * function that updates the copy at once.
 */
export function copyUnsavedTexts(read: () => string): () => boolean {
  const copyNow = () => copy(read());
  const untilItsEnd = () => new Promise<never>(() => setInterval(copyNow, COPY_MS));
  locks()
    ?.request(ownKey, untilItsEnd)
    .catch(() => {});
  return copyNow;
}

/** Removes and returns the copies of pages that have crashed. */
export async function takeCrashed(): Promise<string[]> {
  const storage = pageStorage();
  const keys = Object.keys(storage ?? {}).filter((key) => key.startsWith(KEY) && key !== ownKey);
  const copies: string[] = [];
  for (const key of keys) {
    const take = (lock: Lock | null) => {
      const text = lock && storage?.getItem(key);
      if (!text) return;
      storage?.removeItem(key);
      copies.push(text);
    };
    await locks()
      ?.request(key, { ifAvailable: true }, take)
      .catch(() => {});
  }
  return copies;
}

/** Undefined if the page comes from another machine without HTTPS, because browsers then provide no locks. */
function locks(): LockManager | undefined {
  return globalThis.navigator?.locks;
}
