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
 * All requests for the inbox's threads are made here. They are never polled, because Google allows each user only a few
 * requests per minute.
 */

const LISTS = ["inbox threads"];
const keyOf = (query: string) => [...LISTS, query];

/** Kept outside of the screen, because archiving continues when the user leaves it. */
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

/** Reads the list from the start, with as many threads as it had before. */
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
  // If the list was read again in the meantime, for example after "Archive", it may end with another thread now. Then
  // request the next page again.
  if (queryClient.getQueryData(keyOf(query)) !== pages) return readNextPage(query);
  queryClient.setQueryData<ThreadPages>(keyOf(query), longer);
}

/** Reads the list and the number of unread threads again. Never fails, because the screen shows the error. */
export async function refreshThreads(): Promise<void> {
  void pageCache.inbox.unreadCount.invalidate();
  await queryClient.invalidateQueries({ queryKey: LISTS });
}

/** Deletes the cached results of a search. Otherwise outdated threads would be shown until the new ones are loaded. */
export function forgetThreads(query: string): void {
  queryClient.removeQueries({ queryKey: keyOf(query), exact: true });
}

/** Hides threads until the list has been read again. */
export function hideThreads(threadIds: readonly string[]): void {
  const at = nextStep();
  hidden.change(Object.fromEntries(threadIds.map((id) => [id, at])));
}

/** Keeps the objects of unchanged threads, even if they moved in the list, so that their rows don't render again. */
function shareThreads(before: unknown, after: unknown): unknown {
  if (before === after || !isPages(before) || !isPages(after)) return after;
  const known = new Map(before.threads.map((thread) => [thread.threadId, thread]));
  const threads = after.threads.map((thread) => replaceEqualDeep(known.get(thread.threadId), thread));
  return { ...after, threads, triage: replaceEqualDeep(before.triage, after.triage) };
}

/** Checks the type, because the cache doesn't know the type of its data. */
function isPages(value: unknown): value is ThreadPages {
  return typeof value === "object" && value !== null && "threads" in value;
}
