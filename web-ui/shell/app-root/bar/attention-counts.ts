import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { type CardStatuses, useLinkedCardStatuses } from "../../cowork/cowork-cards.js";
import { coworkItemStatus } from "../../cowork/cowork-status.js";
import { useActiveSessions } from "../../sessions/active-sessions.js";
import type { AttentionCounts } from "../frame.js";

const COWORK_POLL_MS = 30_000;
const COUNTS_POLL_MS = 60_000;

type CoworkItem = RpcOutputs["coworker"]["listItems"][number];

/** Kept current by polls that all who ask share. */
export function useAttentionCounts(): AttentionCounts {
  const { sessions } = useActiveSessions();
  const inbox = rpc.inbox.unreadCount.useQuery(undefined, { retry: false, refetchInterval: COUNTS_POLL_MS });
  const reviews = rpc.review.inbox.useQuery(undefined, { refetchInterval: COUNTS_POLL_MS });
  return {
    dev: sessions.length,
    coworker: useCoworkCount(),
    inbox: inbox.data ?? null,
    sites: reviews.data?.length ?? null,
  };
}

function useCoworkCount(): number | null {
  const items = rpc.coworker.listItems.useQuery(undefined, {
    retry: false,
    refetchInterval: COWORK_POLL_MS,
  }).data;
  const statuses = useLinkedCardStatuses(linkedCards(items ?? []), COWORK_POLL_MS);
  return items ? countWaiting(items, statuses) : null;
}

/** The cards that carry out the items. */
function linkedCards(items: readonly CoworkItem[]): { slug: string; cardId: string }[] {
  return items.flatMap(({ archived, links }) => {
    const slug = textOf(links?.boardProjectSlug);
    const cardId = textOf(links?.boardCardId);
    return slug && cardId && !archived ? [{ slug, cardId }] : [];
  });
}

/** The items that get no further without the user. */
export function countWaiting(
  items: readonly Pick<CoworkItem, "status" | "archived" | "links">[],
  statuses: CardStatuses = {},
): number {
  const waiting = items.filter((item) => {
    const cardId = textOf(item.links?.boardCardId);
    const status = coworkItemStatus(item, cardId ? statuses[cardId] : null);
    return !item.archived && ["needs-you", "stalled", "failed"].includes(status);
  });
  return waiting.length;
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
