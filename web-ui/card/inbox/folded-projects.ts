import { useSyncExternalStore } from "react";
import { notifyStored, onStored, readStored, recordOf, writeStored } from "../../shell/stored.js";

const KEY = "voxbury:inboxCollapsed";

let text: string | null = null;
let folded: Readonly<Record<string, unknown>> = {};

/**
 * Returns a function that checks whether a project is collapsed. Projects are collapsed until the user expands them.
 */
export function useInboxCollapsed(): (slug: string) => boolean {
  const known = useSyncExternalStore(subscribe, read);
  return (slug) => !(Object.hasOwn(known, slug) && known[slug] === false);
}

export function setInboxCollapsed(slugs: readonly string[], isFolded: boolean): void {
  folded = { ...read(), ...Object.fromEntries(slugs.map((slug) => [slug, isFolded])) };
  text = JSON.stringify(folded);
  writeStored(KEY, text);
  notifyStored(KEY);
}

function read() {
  const stored = readStored(KEY);
  // If the browser refuses the storage, keep what is in memory, so that the choice lasts until the page reloads.
  if (stored !== null && stored !== text) {
    text = stored;
    folded = recordOf(stored);
  }
  return folded;
}

function subscribe(listener: () => void): () => void {
  return onStored(KEY, listener);
}
