import { useState } from "react";
import type { CoworkItem as Item } from "../../../common/records/cowork-items.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";

/*
 * The only place that knows how Cowork's items are asked for. They are megabytes, and all who ask share one answer:
 * asked for in another way, it would be read anew with each poll.
 */

export type CoworkItem = Readonly<Item>;

export const COWORK_POLL_MS = 5_000;

interface Asking {
  /** Without it, they are read once and follow the polls of others. */
  pollMs?: number;
  isWanted?: boolean;
}

/** All items that are not archived, newest first. */
export function useCoworkItems({ pollMs, isWanted = true }: Asking = {}) {
  // Not by `skipToken`: whoever else asks would get no answer either, since all share one query.
  return rpc.coworker.listItems.useQuery(undefined, {
    trpc: largeAnswer,
    enabled: isWanted,
    refetchInterval: pollMs,
  });
}

/** What of the items all screens need. Changes come with the poll of whoever has one. */
export function useCoworkStates({ pollMs, isWanted = true }: Asking = {}) {
  return rpc.coworker.listItemStates.useQuery(undefined, {
    trpc: largeAnswer,
    enabled: isWanted,
    refetchInterval: pollMs,
  });
}

/** An item as it is now. One that left the list stays as it last was; undefined for one that was never there. */
export function useCoworkItem(id: string | null | undefined): CoworkItem | undefined {
  const items = useCoworkItems({ pollMs: COWORK_POLL_MS, isWanted: Boolean(id) }).data;
  const found = id ? items?.find((item) => item.id === id) : undefined;
  const [last, keep] = useState(found);
  if (found && found !== last) keep(found);
  return found ?? (last?.id === id ? last : undefined);
}

/** The list as it is after this call. */
export async function readCoworkItems(): Promise<readonly CoworkItem[]> {
  // An answer that is on its way may be older than what the caller has just done.
  await pageCache.coworker.listItems.cancel();
  void pageCache.coworker.listItemStates.invalidate();
  return pageCache.coworker.listItems.fetch(undefined, { trpc: largeAnswer, staleTime: 0 });
}

/** After a change of items or projects: whatever shows them asks again. */
export async function refreshCowork(): Promise<void> {
  const { listItems, listItemStates, listProjects, listArchivedItems, listArchivedProjects } =
    pageCache.coworker;
  const lists = [listItems, listItemStates, listProjects, listArchivedItems, listArchivedProjects];
  await Promise.all(lists.map((list) => list.invalidate()));
}

/** Also the archived ones. */
export function useCoworkProjects() {
  return rpc.coworker.listProjects.useQuery(undefined, { refetchInterval: COWORK_POLL_MS });
}
