import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { InboxThread } from "../../../common/mail/inbox.js";
import { pageCache } from "../../shell/page-cache.js";
import {
  actionTargets,
  groupThreads,
  type InboxView,
  isInView,
  labelIdsOf,
  NO_SELECTION,
  searchQuery,
  select,
  type Triage,
  withoutThreads,
} from "./inbox-view.js";
import { forgetThreads, useThreadList } from "./list/thread-list.js";
import { useConversation } from "./reader/use-conversation.js";

const SEARCH_PAUSE_MS = 400;
const NO_TRIAGE: Triage = {};

/** Returns the state of the inbox screen: its threads and filters, and which threads are open or selected. */
export function useInbox() {
  const [view, setView] = useState<InboxView>("unread");
  const [search, setSearch] = useState("");
  /** The search text that the current list was requested with. */
  const [applied, setApplied] = useState("");
  const [label, setLabel] = useState<string | null>(null);
  const [opened, setOpened] = useState<InboxThread | null>(null);
  const [selection, setSelection] = useState(NO_SELECTION);
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(pause.current), []);

  const query = searchQuery(view, applied);
  const list = useThreadList(query);
  const { threads } = list;
  const triage = list.data?.triage ?? NO_TRIAGE;
  const shown = useMemo(
    () =>
      threads
        .filter(({ labels }) => label === null || labels.includes(label))
        .filter((thread) => isInView(thread, view, triage)),
    [threads, triage, label, view],
  );
  const groups = useMemo(() => (typeof view === "object" ? null : groupThreads(shown)), [shown, view]);
  const labelIds = useMemo(() => labelIdsOf(threads), [threads]);
  const inSight = groups?.flatMap(({ key, threads }) => (folded.has(key) ? [] : threads)) ?? shown;
  const visible = useRef<readonly InboxThread[]>([]);
  useLayoutEffect(() => {
    visible.current = inSight;
  });
  // Must not change between renders, otherwise all rows render again.
  const tick = useCallback((threadId: string, isRange: boolean) => {
    const ids = visible.current.map((thread) => thread.threadId);
    setSelection((now) => select(now, threadId, { isRange, visible: ids }));
  }, []);

  // Keep the open thread when it leaves the list, for example because it was read and the list only shows unread
  // threads.
  const listed = threads.find(({ threadId }) => threadId === opened?.threadId) ?? opened ?? undefined;
  const { thread: active, conversation } = useConversation(listed);

  const check = (nextView: InboxView, nextSearch: string) => {
    clearTimeout(pause.current);
    const nextQuery = searchQuery(nextView, nextSearch);
    if (nextQuery !== query) forgetThreads(nextQuery);
    if (nextQuery !== query || nextView !== view) setSelection(NO_SELECTION);
    setView(nextView);
    setApplied(nextSearch);
  };
  return {
    view,
    search,
    applied,
    query,
    list,
    threads,
    triage,
    label,
    labelIds,
    shown,
    groups,
    folded,
    active,
    conversation,
    selected: selection.ids,
    targets: actionTargets(inSight, selection.ids, active),
    showView: (next: InboxView) => check(next, search),
    type: (text: string) => {
      setSearch(text);
      clearTimeout(pause.current);
      pause.current = setTimeout(() => check(view, text), SEARCH_PAUSE_MS);
    },
    searchNow: () => check(view, search),
    filterByLabel: setLabel,
    fold: (key: string) => {
      const next = new Set(folded);
      if (!next.delete(key)) next.add(key);
      setFolded(next);
    },
    open: setOpened,
    select: tick,
    unselect: () => setSelection(NO_SELECTION),
    /**
     * Marks the open thread as read in this screen's state. It may have left the list of unread threads, so reading the
     * list again wouldn't update it.
     */
    noteRead: (threadIds: readonly string[]) => {
      setOpened((now) => (now && threadIds.includes(now.threadId) ? readThread(now) : now));
      for (const threadId of threadIds) {
        pageCache.inbox.thread.setData({ threadId }, (now) =>
          now?.thread ? { ...now, thread: readThread(now.thread) } : now,
        );
      }
    },
    /** Closes and unselects threads that have left the mailbox. */
    dropThreads: (gone: readonly string[]) => {
      setSelection((now) => withoutThreads(now, gone));
      setOpened((now) => (now && gone.includes(now.threadId) ? null : now));
    },
  };
}

export type Inbox = ReturnType<typeof useInbox>;

function readThread(thread: InboxThread): InboxThread {
  return { ...thread, unread: false, labels: thread.labels.filter((id) => id !== "UNREAD") };
}
