import { cloudRead, rpc } from "../../../kit/rpc.js";
import { type CardStatuses, statusOfItem, useCardStatuses } from "../../cowork/cowork-cards.js";
import { type CoworkItem, useCoworkItems } from "../../cowork/cowork-items.js";
import { useActiveSessions } from "../../sessions/active-sessions.js";
import type { AttentionCounts } from "../frame.js";

const COWORK_POLL_MS = 30_000;
const COUNTS_POLL_MS = 60_000;

const NO_ITEMS: readonly CoworkItem[] = [];

/** Kept current by polls that all who ask share. */
export function useAttentionCounts(): AttentionCounts {
  const { sessions } = useActiveSessions();
  const counting = { ...cloudRead, refetchInterval: COUNTS_POLL_MS };
  const inbox = rpc.inbox.unreadCount.useQuery(undefined, { ...counting, retry: false });
  const reviews = rpc.review.inbox.useQuery(undefined, counting);
  return {
    dev: sessions.length,
    coworker: useCoworkCount(),
    inbox: inbox.data ?? null,
    sites: reviews.data?.length ?? null,
  };
}

function useCoworkCount(): number | null {
  const items = useCoworkItems({ pollMs: COWORK_POLL_MS }).data;
  const statuses = useCardStatuses(items ?? NO_ITEMS, COWORK_POLL_MS);
  return items ? countWaiting(items, statuses) : null;
}

/** The items that get no further without the user. */
export function countWaiting(
  items: readonly Pick<CoworkItem, "status" | "archived" | "links">[],
  statuses: CardStatuses = {},
): number {
  const waiting = items.filter(
    (item) => !item.archived && ["needs-you", "stalled", "failed"].includes(statusOfItem(item, statuses)),
  );
  return waiting.length;
}
