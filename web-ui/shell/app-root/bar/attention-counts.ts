import { cloudRead, rpc } from "../../../kit/rpc.js";
import { useWaitingWork } from "../../cowork/waiting-work.js";
import { useActiveSessions } from "../../sessions/active-sessions.js";
import type { AttentionCounts } from "../frame.js";

const COWORK_POLL_MS = 30_000;
const COUNTS_POLL_MS = 60_000;

/** Returns the numbers that the bar shows next to the screens' names, and keeps them up to date. */
export function useAttentionCounts(): AttentionCounts {
  const { sessions } = useActiveSessions();
  const counting = { ...cloudRead, refetchInterval: COUNTS_POLL_MS };
  const inbox = rpc.inbox.unreadCount.useQuery(undefined, { ...counting, retry: false });
  const reviews = rpc.review.inbox.useQuery(undefined, counting);
  return {
    dev: sessions.length,
    coworker: useWaitingWork(COWORK_POLL_MS),
    inbox: inbox.data ?? null,
    sites: reviews.data?.length ?? null,
  };
}
