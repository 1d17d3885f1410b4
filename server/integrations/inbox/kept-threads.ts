import type { ThreadSummary } from "../../../common/mail/inbox.js";
import type { GmailOptions } from "../../agents/google-services.js";
import { getThreadsMetadata } from "../gmail/gmail-batch.js";
import { toInboxThread } from "./inbox-thread.js";

/** As Gmail lists it. */
interface ListedThread {
  id: string;
  /** Another one after each change. */
  historyId?: string | undefined;
}

interface KeptThread {
  historyId: string;
  summary: ThreadSummary;
}

interface KeptAccount {
  /** The last used at the end. */
  threads: Map<string, KeptThread>;
  reading: Promise<unknown>;
}

const MAX_KEPT_THREADS = 3_000;
const THREADS_AT_ONCE = 20;

const accounts = new Map<string, KeptAccount>();

/**
 * What the mails of listed threads say. Google grants few such questions a minute, so only threads that are new or
 * have changed are asked about. One that was deleted meanwhile is left out.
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
    // One after the other: what another window reads at this moment need not be asked for again.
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
