import type { ThreadSummary } from "../../../common/mail/inbox.js";
import type { GmailOptions } from "../../agents/google-services.js";
import { getThreadsMetadata } from "../gmail/gmail-batch.js";
import { toInboxThread } from "./inbox-thread.js";

/** A thread as Gmail lists it. */
interface ListedThread {
  id: string;
  /** Changes with each change of the thread. */
  historyId?: string | undefined;
}

interface KeptThread {
  historyId: string;
  summary: ThreadSummary;
}

interface KeptAccount {
  /** The most recently used thread is last. */
  threads: Map<string, KeptThread>;
  reading: Promise<unknown>;
}

const MAX_KEPT_THREADS = 3_000;
const THREADS_AT_ONCE = 20;

const accounts = new Map<string, KeptAccount>();

/**
 * Returns the summaries of listed threads. Only reads threads that are new or have changed, because Google limits these
 * requests. Leaves out threads that were deleted in the meantime.
 */
export async function threadSummaries(
  account: string,
  listed: readonly ListedThread[],
  options?: GmailOptions,
): Promise<ThreadSummary[]> {
  const kept = keptOf(account);
  const found = new Map<string, ThreadSummary>();
  const missing = () =>
    listed.filter(({ id, historyId }) => {
      const known = kept.threads.get(id);
      if (!known || known.historyId !== historyId) return true;
      found.set(id, known.summary);
      return false;
    });
  if (missing().length > 0) {
    // Wait for a running read, because it may already be reading the same threads for another window.
    const reading = kept.reading.then(async () => {
      const wanted = missing();
      for (let start = 0; start < wanted.length; start += THREADS_AT_ONCE) {
        const group = wanted.slice(start, start + THREADS_AT_ONCE);
        const ids = group.map(({ id }) => id);
        for (const thread of await getThreadsMetadata(ids, options)) {
          const summary = toInboxThread(thread, account);
          found.set(thread.id, summary);
          const historyId = group.find(({ id }) => id === thread.id)?.historyId;
          if (historyId) kept.threads.set(thread.id, { historyId, summary });
        }
      }
    });
    kept.reading = reading.catch(() => undefined);
    await reading;
  }
  keepNewest(kept.threads, listed);
  return listed.flatMap(({ id }) => found.get(id) ?? []);
}

function keptOf(account: string): KeptAccount {
  const known = accounts.get(account);
  if (known) return known;
  const kept: KeptAccount = { threads: new Map(), reading: Promise.resolve() };
  accounts.set(account, kept);
  return kept;
}

function keepNewest(threads: Map<string, KeptThread>, used: readonly ListedThread[]): void {
  for (const { id } of used) {
    const thread = threads.get(id);
    if (!thread) continue;
    threads.delete(id);
    threads.set(id, thread);
  }
  for (const id of threads.keys()) {
    if (threads.size <= MAX_KEPT_THREADS) break;
    threads.delete(id);
  }
}

export function forgetKeptThreads(): void {
  accounts.clear();
}
