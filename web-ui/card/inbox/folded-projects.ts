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
  writeStored(KEY, JSON.stringify(folded));
  // If the browser refuses its storage, this keeps the choice until the page is loaded again.
  text = readStored(KEY);
  notifyStored(KEY);
}

function read() {
  const stored = readStored(KEY);
  if (stored !== text) {
    text = stored;
    folded = recordOf(stored);
  }
  return folded;
}

function subscribe(listener: () => void): () => void {
  return onStored(KEY, listener);
}
