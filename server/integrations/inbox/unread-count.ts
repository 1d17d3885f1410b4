import type { AgentsContext } from "../../agents/context.js";
import { isFresh } from "../../lib/fresh.js";
import { readCredentials } from "../mail/google-credentials.js";
import { getMailProvider } from "../mail/mail-provider.js";

const COUNT_FRESH_MS = 50_000;
const COUNT_LIMIT_MS = 10_000;

/** The latest count, for the account that is signed in. */
let counted: { signIn: string; atMs: number; count: Promise<number | null> } | null = null;

/**
 * Returns the number of unread threads. Null if there is no account, or if Gmail doesn't answer. All windows ask each
 * minute, so they share one answer.
 */
export async function unreadCount({ config }: Pick<AgentsContext, "config">): Promise<number | null> {
  const signIn = (await readCredentials().catch(() => null))?.refreshToken;
  if (!signIn) return null;
  const now = Date.now();
  if (counted?.signIn !== signIn || !isFresh(counted.atMs, COUNT_FRESH_MS, now)) {
    counted = { signIn, atMs: now, count: askForCount(config).catch(() => null) };
  }
  return counted.count;
}

/** Call this after labels were changed, because that may change the count. */
export function forgetUnreadCount(): void {
  counted = null;
}

async function askForCount(config: AgentsContext["config"]): Promise<number> {
  const provider = getMailProvider(config, {
    signal: AbortSignal.timeout(COUNT_LIMIT_MS),
    // Don't retry, because the page asks again soon.
    sleep: () => Promise.reject(new Error("Gmail did not return the number of unread mails.")),
  });
  return provider.unreadCount();
}
