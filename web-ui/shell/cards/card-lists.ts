import { skipToken } from "@tanstack/react-query";
import { getQueryKey } from "@trpc/react-query";
import { useEffect, useMemo, useRef } from "react";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, queryClient, type RpcInputs, rpc } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";
import { useChanges } from "./change-store.js";
import { layOver, mergeCards, shareCards } from "./merge-cards.js";
import type { ListedCard } from "./types.js";

/*
 * The only place that knows how cards are asked for. Whoever shows cards uses one of these hooks; whoever changes some
 * calls `moveCard`, `trashCard` or `reorderCards`, or `refreshCards` after a change of another kind.
 */

const ACTIVE_POLL_MS = 6000;
const DONE_POLL_MS = 60_000;
/** A long column of done cards does not ride on the fast poll. */
const MAX_DONE_CARDS = 100;
const RETRY_MS = 1000;

type CardQuery = RpcInputs["board"]["getCards"];

const activeCardsQuery = (slug: string): CardQuery => ({ slug, excludeColumns: [DONE_COLUMN] });
const doneCardsQuery = (slug: string): CardQuery => ({
  slug,
  columnId: DONE_COLUMN,
  limit: MAX_DONE_CARDS,
});

export interface CardLists {
  /** Every card of the board once, those of the trash too, in the order of their columns. Missing until read. */
  cards: readonly ListedCard[] | undefined;
  /** Whether both lists have been read: only then is a card that is not there nowhere. */
  isComplete: boolean;
  /** Why there is nothing, or nothing newer. */
  failure: string | null;
}

/** A project's cards, kept current. All who call it share the same polls; what brings nothing new draws nothing. */
export function useCardLists(slug: string | null): CardLists {
  const active = useCardQuery(slug === null ? null : activeCardsQuery(slug), ACTIVE_POLL_MS);
  const done = useCardQuery(slug === null ? null : doneCardsQuery(slug), DONE_POLL_MS);
  const changes = useChanges(slug);
  const merged = useMemo(
    () => (active.data || done.data ? mergeCards(active.data, done.data) : undefined),
    [active.data, done.data],
  );
  const cards = useMemo(() => merged && layOver(merged, changes), [merged, changes]);
  useDoneWhenMissed(slug, active.data);
  return { cards, isComplete: !!active.data && !!done.data, failure: useReadFailure(active) };
}

/** Also the done cards that the board no longer shows. Without a poll it is read when it is needed. */
export function useAllCards(slug: string | null, pollMs?: number) {
  const query = useCardQuery(slug === null ? null : { slug }, pollMs);
  const changes = useChanges(slug);
  const { data } = query;
  const cards = useMemo(() => data && layOver(data, changes), [data, changes]);
  return { cards, failure: useReadFailure(query) };
}

/** A card as a list has it, for a screen that shows before it has read the card itself. */
export function findListedCard(slug: string, cardId: string): ListedCard | undefined {
  const queryKey = getQueryKey(rpc.board.getCards, { slug }, "query");
  const lists = queryClient.getQueriesData<readonly ListedCard[]>({ queryKey });
  return lists.flatMap(([, cards]) => cards?.find(({ id }) => id === cardId) ?? [])[0];
}

function useCardQuery(query: CardQuery | null, pollMs?: number) {
  return rpc.board.getCards.useQuery(query ?? skipToken, {
    // A list that could not be read would stand empty until its next poll.
    refetchInterval: ({ state }) =>
      pollMs && state.status === "error" ? Math.min(pollMs, ACTIVE_POLL_MS) : pollMs,
    structuralSharing: shareLists,
    trpc: largeAnswer,
  });
}

/** The cache hands over what it can't know the type of. */
function shareLists(before: unknown, after: unknown): unknown {
  return Array.isArray(after) ? shareCards(Array.isArray(before) ? before : undefined, after) : after;
}

/** A card that left the active ones was completed, mostly, by an agent or in another window. */
function useDoneWhenMissed(slug: string | null, active: readonly ListedCard[] | undefined): void {
  const last = useRef<{ slug: string | null; active: readonly ListedCard[] }>(undefined);
  useEffect(() => {
    if (!active) return;
    const before = last.current?.slug === slug ? last.current.active : [];
    last.current = { slug, active };
    const ids = new Set(active.map(({ id }) => id));
    if (slug !== null && before.some(({ id }) => !ids.has(id))) {
      void pageCache.board.getCards.invalidate(doneCardsQuery(slug));
    }
  }, [slug, active]);
}

/**
 * After a change that is no move: reads the cards and sessions on screen anew, and others when they are shown next.
 * For all projects, since a project goes by its id in one place and by its slug in another.
 */
export async function refreshCards(): Promise<void> {
  // The counts beside the projects' names. They come from the team cloud, which nobody has to wait for.
  void pageCache.project.stats.invalidate();
  await Promise.all([
    pageCache.board.getCards.invalidate(),
    pageCache.board.getCard.invalidate(),
    pageCache.session.list.invalidate(),
    pageCache.project.activeSessions.invalidate(),
  ]);
}

/** Ends when every card list of the project that is on screen was asked for after this call, and answered. */
export async function readListsAnew(slug: string): Promise<void> {
  // An answer that is on its way now may be older than the change. Left lists would show the old state on return.
  await pageCache.board.getCards.invalidate({ slug }, { refetchType: "all" });
  while (shownLists(slug).some(({ state }) => state.isInvalidated)) {
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    const isAsked = shownLists(slug).some(({ state }) => state.fetchStatus === "fetching");
    if (!isAsked) await pageCache.board.getCards.invalidate({ slug });
  }
}

function shownLists(slug: string) {
  const queryKey = getQueryKey(rpc.board.getCards, { slug }, "query");
  return queryClient.getQueryCache().findAll({ queryKey, type: "active" });
}
