import { keepPreviousData, replaceEqualDeep, useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { longCall, queryClient, server } from "../../../kit/rpc.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { pageCache } from "../../../shell/page-cache.js";
import {
  type HiddenThreads,
  nextPageSize,
  nextStep,
  noPages,
  PAGE_THREADS,
  shownThreads,
  type ThreadPages,
  withPage,
} from "./thread-pages.js";

/*
 * The only place that knows how the inbox's threads are asked for. They are never polled: Google grants each user few
 * requests a minute.
 */

const LISTS = ["inbox threads"];
const keyOf = (query: string) => [...LISTS, query];

/** It outlives the screen, as the calls do that take a thread out of the list. */
const hidden = new KeptState<HiddenThreads>({});

export function useThreadList(query: string) {
  const list = useQuery({
    queryKey: keyOf(query),
    queryFn: ({ signal }) => readPages(query, signal),
    retry: false,
    placeholderData: keepPreviousData,
    structuralSharing: shareThreads,
  });
  const hiddenNow = useKeptState(hidden, (all) => all);
  const threads = useMemo(
    () => (list.data ? shownThreads(list.data, hiddenNow) : []),
    [list.data, hiddenNow],
  );
  return { ...list, threads };
}

/** As many threads as there were, from the beginning. */
async function readPages(query: string, signal: AbortSignal): Promise<ThreadPages> {
  let pages = noPages();
  const wanted = () => queryClient.getQueryData<ThreadPages>(keyOf(query))?.asked ?? 0;
  do pages = await readOn(query, pages, nextPageSize(pages, wanted()), signal);
  while (pages.cursor && pages.asked < wanted());
  return pages;
}

async function readOn(query: string, pages: ThreadPages, maxResults: number, signal?: AbortSignal) {
  const page = await server.inbox.list.query(
    { query, maxResults, cursor: pages.cursor },
    { ...longCall, signal },
  );
  return withPage(pages, page, maxResults);
}

export async function readNextPage(query: string): Promise<void> {
  const pages = queryClient.getQueryData<ThreadPages>(keyOf(query));
  if (!pages?.cursor) return;
  const longer = await readOn(query, pages, PAGE_THREADS);
  // The list was read again meanwhile, as after "Archive", and may end with another thread.
  if (queryClient.getQueryData(keyOf(query)) !== pages) return readNextPage(query);
  queryClient.setQueryData<ThreadPages>(keyOf(query), longer);
}

/** Reads the list and the count again, after a change. Never fails: the screen tells. */
export async function refreshThreads(): Promise<void> {
  void pageCache.inbox.unreadCount.invalidate();
  await queryClient.invalidateQueries({ queryKey: LISTS });
}

/** What was read of a search before is too old to begin with. */
export function forgetThreads(query: string): void {
  queryClient.removeQueries({ queryKey: keyOf(query), exact: true });
}

/** Takes threads out of the list until it has been read again. */
export function hideThreads(threadIds: readonly string[]): void {
  const at = nextStep();
  hidden.change(Object.fromEntries(threadIds.map((id) => [id, at])));
}

/** An unchanged thread stays the same object, wherever in the list it is, so that its row is not drawn again. */
function shareThreads(before: unknown, after: unknown): unknown {
  if (before === after || !isPages(before) || !isPages(after)) return after;
  const known = new Map(before.threads.map((thread) => [thread.threadId, thread]));
  const threads = after.threads.map((thread) => replaceEqualDeep(known.get(thread.threadId), thread));
  return { ...after, threads, triage: replaceEqualDeep(before.triage, after.triage) };
}

/** The cache hands over what it can't know the type of. */
function isPages(value: unknown): value is ThreadPages {
  return typeof value === "object" && value !== null && "threads" in value;
}
