import { gmailDraftUrl, gmailThreadUrl } from "../../../common/mail/gmail-pages.js";
import type { InboxThread, TriageEntry } from "../../../common/mail/inbox.js";

export type PlainView = "unread" | "needs-reply" | "drafted" | "with-card" | "needs-project" | "all";
export type InboxView = PlainView | { project: string };

/** What has been done with each thread, by thread id. */
export type Triage = Readonly<Record<string, TriageEntry>>;

/**
 * Returns the search in Gmail's syntax. Without a search text, it finds only mail in the inbox. In the view "unread",
 * it finds only unread mail.
 */
export function searchQuery(view: InboxView, search: string): string {
  const text = search.trim();
  if (view === "unread") return `is:unread ${text || "in:inbox"}`;
  return text || "in:inbox";
}

export function triageOf(triage: Triage, { threadId }: Pick<InboxThread, "threadId">): TriageEntry {
  return (Object.hasOwn(triage, threadId) && triage[threadId]) || {};
}

export function isInView(thread: InboxThread, view: InboxView, triage: Triage): boolean {
  if (typeof view === "object") return thread.project?.slug === view.project;
  switch (view) {
    case "unread":
      return thread.unread;
    case "needs-reply":
      return !thread.lastFromMe;
    case "drafted":
      return thread.hasDraft;
    case "with-card": {
      const { card, converted } = triageOf(triage, thread);
      return card !== undefined || converted === true;
    }
    case "needs-project":
      return thread.project === null;
    case "all":
      return true;
  }
}

export interface ProjectCount {
  slug: string;
  name: string;
  count: number;
}

/** Returns the projects that the threads belong to, those with the most threads first. */
export function projectCounts(threads: readonly InboxThread[]): ProjectCount[] {
  const counts = new Map<string, ProjectCount>();
  for (const { project } of threads) {
    if (!project) continue;
    const { slug, name } = project;
    counts.set(slug, { slug, name, count: (counts.get(slug)?.count ?? 0) + 1 });
  }
  return [...counts.values()].sort((a, b) => b.count - a.count || a.name.localeCompare(b.name));
}

const COMMON_LABELS = ["INBOX", "UNREAD"];

/**
 * Returns the labels that the filter offers: all that the threads have, except "inbox" and "unread", which most threads
 * have.
 */
export function labelIdsOf(threads: readonly InboxThread[]): string[] {
  const ids = new Set(threads.flatMap(({ labels }) => labels));
  return [...ids].filter((id) => !COMMON_LABELS.includes(id)).sort();
}

export interface ThreadGroup {
  /** The project's slug. "__none" for threads without a project. */
  key: string;
  name: string;
  threads: InboxThread[];
  unread: number;
}

const NO_PROJECT = { slug: "__none", name: "Needs project" };

/** Groups threads by project, the one with the newest mail first. */
export function groupThreads(threads: readonly InboxThread[]): ThreadGroup[] {
  const groups = new Map<string, ThreadGroup & { newest: number }>();
  for (const thread of threads) {
    const { slug: key, name } = thread.project ?? NO_PROJECT;
    const group = groups.get(key) ?? { key, name, threads: [], unread: 0, newest: Number.NEGATIVE_INFINITY };
    groups.set(key, group);
    group.threads.push(thread);
    if (thread.unread) group.unread += 1;
    const at = Date.parse(thread.receivedAt ?? "");
    if (at > group.newest) group.newest = at;
  }
  // Two groups without a valid time are equal. Their difference would be NaN.
  return [...groups.values()].sort((a, b) => (a.newest === b.newest ? 0 : b.newest - a.newest));
}

export interface Selection {
  ids: ReadonlySet<string>;
  /** The thread that was clicked last. Clicking another one with Shift selects all threads between them. */
  anchor: string | null;
}

export const NO_SELECTION: Selection = { ids: new Set(), anchor: null };

export function select(
  { ids, anchor }: Selection,
  clicked: string,
  { isRange, visible }: { isRange: boolean; visible: readonly string[] },
): Selection {
  const from = anchor === null ? -1 : visible.indexOf(anchor);
  if (isRange && from >= 0) {
    const to = visible.indexOf(clicked);
    return { ids: new Set([...ids, ...visible.slice(Math.min(from, to), Math.max(from, to) + 1)]), anchor };
  }
  const next = new Set(ids);
  if (!next.delete(clicked)) next.add(clicked);
  return { ids: next, anchor: clicked };
}

export function withoutThreads({ ids, anchor }: Selection, gone: readonly string[]): Selection {
  return {
    ids: new Set([...ids].filter((id) => !gone.includes(id))),
    anchor: anchor !== null && gone.includes(anchor) ? null : anchor,
  };
}

/** Returns the threads that an action applies to: the selected ones that the list shows, or else the open one. */
export function actionTargets(
  inSight: readonly InboxThread[],
  selected: ReadonlySet<string>,
  active: InboxThread | undefined,
): InboxThread[] {
  const ticked = inSight
    .filter(({ threadId }) => selected.has(threadId))
    .map((thread) => (thread.threadId === active?.threadId ? active : thread));
  return ticked.length > 0 || !active ? ticked : [active];
}

/**
 * Returns the thread as the list or the reader knows it, whichever has the newer mail. The reader's is newer if it
 * contains the list's newest mail and a later one.
 */
export function newerThread(
  listed: InboxThread,
  read: { thread?: InboxThread | null; messages: readonly { messageId: string }[] } | undefined,
): InboxThread {
  const isGrown =
    read?.thread?.latestMessageId !== listed.latestMessageId &&
    read?.messages.some(({ messageId }) => messageId === listed.latestMessageId);
  return (isGrown && read?.thread) || listed;
}

/**
 * Returns the address of a thread's draft in Gmail. Null if there is none. For a draft that was started in Gmail
 * itself, returns the thread's address.
 */
export function draftUrlOf(
  { threadId, hasDraft, draftMessageIds = [] }: InboxThread,
  { draft, answers = [] }: TriageEntry,
): string | null {
  if (!hasDraft) return null;
  const known = [...(draft ? [draft] : []), ...answers].findLast(
    ({ messageId }) => messageId && draftMessageIds.includes(messageId),
  );
  return known ? gmailDraftUrl(known.draftId) : gmailThreadUrl(threadId);
}

/** Returns the id of the message that a reply answers. */
export function answeredMessage({ latestMessageId, messageId }: InboxThread): string {
  return latestMessageId || messageId;
}
