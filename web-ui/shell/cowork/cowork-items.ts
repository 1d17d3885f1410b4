import { useState } from "react";
import type { CoworkItem as Item } from "../../../common/records/cowork-items.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";

/*
 * Only this file knows how Cowork's items are loaded. They are several megabytes, and all callers share one query. Any
 * other query would load them a second time with each poll.
 */

export type CoworkItem = Readonly<Item>;

export const COWORK_POLL_MS = 5_000;

interface Asking {
  /** How often to load the items again. Without it, they are loaded once, and updated by the polls of other callers. */
  pollMs?: number;
  isWanted?: boolean;
}

/** Returns all items that aren't archived, newest first. */
export function useCoworkItems({ pollMs, isWanted = true }: Asking = {}) {
  // Not `skipToken`, because all callers share one query and the others wouldn't get any items either.
  return rpc.coworker.listItems.useQuery(undefined, {
    trpc: largeAnswer,
    enabled: isWanted,
    refetchInterval: pollMs,
  });
}

/**
 * Returns the title, the status and the links of each item. Use this outside of Cowork, because the complete items can
 * be megabytes. Without `pollMs`, the items are only updated by the polls of other callers.
 */
export function useCoworkStates({ pollMs, isWanted = true }: Asking = {}) {
  return rpc.coworker.listItemStates.useQuery(undefined, {
    trpc: largeAnswer,
    enabled: isWanted,
    refetchInterval: pollMs,
  });
}

/**
 * Returns the current version of an item. If it has left the list, returns its last version. Undefined if it was never
 * in the list.
 */
export function useCoworkItem(id: string | null | undefined): CoworkItem | undefined {
  const items = useCoworkItems({ pollMs: COWORK_POLL_MS, isWanted: Boolean(id) }).data;
  const found = id ? items?.find((item) => item.id === id) : undefined;
  const [last, keep] = useState(found);
  if (found && found !== last) keep(found);
  return found ?? (last?.id === id ? last : undefined);
}

/** Loads the list again, so that it contains all changes that were made before this call. */
export async function readCoworkItems(): Promise<readonly CoworkItem[]> {
  // Cancel a request that is still running, because its response may be older than the caller's last change.
  await pageCache.coworker.listItems.cancel();
  void pageCache.coworker.listItemStates.invalidate();
  return pageCache.coworker.listItems.fetch(undefined, { trpc: largeAnswer, staleTime: 0 });
}

/** Call this after items or projects have changed. Everything that shows them loads them again. */
export async function refreshCowork(): Promise<void> {
  const { listItems, listItemStates, listProjects, listArchivedItems, listArchivedProjects } =
    pageCache.coworker;
  const lists = [listItems, listItemStates, listProjects, listArchivedItems, listArchivedProjects];
  await Promise.all(lists.map((list) => list.invalidate()));
}

/** Returns Cowork's projects, including archived ones. */
export function useCoworkProjects() {
  return rpc.coworker.listProjects.useQuery(undefined, { refetchInterval: COWORK_POLL_MS });
}
