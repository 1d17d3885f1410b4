import { useSyncExternalStore } from "react";
import { isRecord, readStored, writeStored } from "../../shell/stored.js";

const KEY = "voxbury:inboxCollapsed";

let text: string | null = null;
let folded: Readonly<Record<string, unknown>> = {};

/** By project. One that nobody has opened yet is folded. */
export function useInboxCollapsed(): (slug: string) => boolean {
  const known = useSyncExternalStore(subscribe, read);
  return (slug) => !(Object.hasOwn(known, slug) && known[slug] === false);
}

export function setInboxCollapsed(slugs: readonly string[], isFolded: boolean): void {
  folded = { ...read(), ...Object.fromEntries(slugs.map((slug) => [slug, isFolded])) };
  text = JSON.stringify(folded);
  writeStored(KEY, text);
  window.dispatchEvent(new StorageEvent("storage", { key: KEY }));
}

function read() {
  const stored = readStored(KEY);
  // Without storage, the choice lasts until the page reloads.
  if (stored !== null && stored !== text) {
    text = stored;
    folded = parse(stored);
  }
  return folded;
}

function parse(stored: string) {
  try {
    const value: unknown = JSON.parse(stored);
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Other windows tell their changes in the same way. */
function subscribe(listener: () => void): () => void {
  const onStorage = ({ key }: StorageEvent) => (key === KEY || key === null) && listener();
  window.addEventListener("storage", onStorage);
  return () => window.removeEventListener("storage", onStorage);
}
