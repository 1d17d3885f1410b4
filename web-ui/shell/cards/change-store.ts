import { useSyncExternalStore } from "react";
import { Listeners } from "../../kit/listeners.js";
import type { CardChange } from "./merge-cards.js";
import type { ListedCard } from "./types.js";

export type ListChange = CardChange<ListedCard>;

const NONE: readonly ListChange[] = [];

/**
 * The user's changes by project, in the order in which they were made. They are kept apart from the loaded lists, so
 * that a refused change can be removed without the others.
 */
const changes = new Map<string, readonly ListChange[]>();
const listeners = new Listeners();

export function changesOf(slug: string | null): readonly ListChange[] {
  return (slug !== null && changes.get(slug)) || NONE;
}

export function addChange(slug: string, change: ListChange): void {
  replace(slug, [...changesOf(slug), change]);
}

export function removeChange(slug: string, change: ListChange): void {
  replace(
    slug,
    changesOf(slug).filter((other) => other !== change),
  );
}

export function useChanges(slug: string | null): readonly ListChange[] {
  return useSyncExternalStore(listeners.add, () => changesOf(slug));
}

function replace(slug: string, next: readonly ListChange[]): void {
  if (next.length > 0) changes.set(slug, next);
  else changes.delete(slug);
  listeners.tell();
}
