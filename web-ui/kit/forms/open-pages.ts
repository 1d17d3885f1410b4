import { pageStorage } from "../page-storage.js";

/** A page that is open keeps a copy of what is unsaved under a key of its own. */
const KEY = "plenara:open:";
const COPY_MS = 2000;

const ownKey = `${KEY}${Math.random().toString(36).slice(2)}`;
let copied: string | null = null;
/** Its timer may still run for a moment, and what it left would be there twice. */
let hasLeft = false;
if (typeof window !== "undefined") window.addEventListener("pageshow", () => (hasLeft = false));

/** `text` is empty when nothing is unsaved. False when the browser refuses to keep it. */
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

/** For a page that goes, and leaves its words elsewhere. */
export function dropCopy(): void {
  copy("");
  hasLeft = true;
}

/**
 * For a page that crashes, is killed or loses its power, and so has no time to leave anything. Its browser frees its
 * lock then, by which the next page knows. `read` gives what is unsaved. Returns what makes a copy at once.
 */
export function copyForCrash(read: () => string): () => boolean {
  const copyNow = () => copy(read());
  const untilItsEnd = () => new Promise<never>(() => setInterval(copyNow, COPY_MS));
  locks()
    ?.request(ownKey, untilItsEnd)
    .catch(() => {});
  return copyNow;
}

/** Gives the copies of pages that crashed, and forgets them. */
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

/** Browsers have them only on pages of this machine, or with HTTPS. */
function locks(): LockManager | undefined {
  return globalThis.navigator?.locks;
}
