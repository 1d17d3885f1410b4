import { skipToken } from "@tanstack/react-query";
import { getQueryKey } from "@trpc/react-query";
import { useEffect, useMemo, useRef } from "react";
import { DONE_COLUMN } from "../../../common/records/columns.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, queryClient, type RpcInputs, rpc } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";
import type { SessionMap } from "../project-records.js";
import { useChanges } from "./change-store.js";
import { applyCardChanges, mergeCards, reuseUnchangedCards } from "./merge-cards.js";
import type { ListedCard } from "./types.js";

/*
 * Only this file knows how cards are loaded. To show cards, use one of these hooks. To change cards, call `moveCard`,
 * `trashCards` or `reorderCards`, or `refreshCards` after any other change.
 */

const ACTIVE_POLL_MS = 6000;
const DONE_POLL_MS = 60_000;
/** A board can have very many done cards, so it loads only the newest ones. */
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
  /**
   * The cards of the board, including those in the trash, but only the newest ones in Done. The cards of each column
   * are in order. Undefined until the first of the two lists is loaded.
   */
  cards: readonly ListedCard[] | undefined;
  /** Whether both the active and the done cards are loaded. Before that, a missing card may be in the other list. */
  isComplete: boolean;
  /** Why the cards outside of Done are missing or outdated. Null if they aren't. */
  failure: string | null;
}

/**
 * Returns a project's cards and keeps them current. All callers share the same polls. A poll without changes causes no
 * render.
 */
export function useCardLists(slug: string | null): CardLists {
  const active = useCardQuery(slug === null ? null : activeCardsQuery(slug), ACTIVE_POLL_MS);
  const done = useCardQuery(slug === null ? null : doneCardsQuery(slug), DONE_POLL_MS);
  const changes = useChanges(slug);
  const merged = useMemo(
    () => (active.data || done.data ? mergeCards(active.data, done.data) : undefined),
    [active.data, done.data],
  );
  const cards = useMemo(() => merged && applyCardChanges(merged, changes), [merged, changes]);
  useDoneCardsRefresh(slug, active.data);
  return { cards, isComplete: !!active.data && !!done.data, failure: useReadFailure(active) };
}

/** Like `useCardLists`, but returns all done cards. Without `pollMs`, the cards aren't polled. */
export function useAllCards(slug: string | null, pollMs?: number) {
  const query = useCardQuery(slug === null ? null : { slug }, pollMs);
  const changes = useChanges(slug);
  const { data } = query;
  const cards = useMemo(() => data && applyCardChanges(data, changes), [data, changes]);
  return { cards, failure: useReadFailure(query) };
}

/**
 * Returns a card from the loaded lists, for a screen that hasn't loaded the card itself yet. Undefined if no list
 * contains the card.
 */
export function findListedCard(slug: string, cardId: string): ListedCard | undefined {
  const queryKey = getQueryKey(rpc.board.getCards, { slug }, "query");
  const lists = queryClient.getQueriesData<readonly ListedCard[]>({ queryKey });
  return lists.flatMap(([, cards]) => cards?.find(({ id }) => id === cardId) ?? [])[0];
}

function useCardQuery(query: CardQuery | null, pollMs?: number) {
  return rpc.board.getCards.useQuery(query ?? skipToken, {
    // Polls sooner after a failure. Otherwise a list that couldn't be loaded would stay empty for a long time.
    refetchInterval: ({ state }) =>
      pollMs && state.status === "error" ? Math.min(pollMs, ACTIVE_POLL_MS) : pollMs,
    structuralSharing: shareLists,
    trpc: largeAnswer,
  });
}

/** Adapts `reuseUnchangedCards` to the query cache, which passes values without their type. */
function shareLists(before: unknown, after: unknown): unknown {
  return Array.isArray(after)
    ? reuseUnchangedCards(Array.isArray(before) ? before : undefined, after)
    : after;
}

/**
 * Reloads the done cards if an active card has disappeared, because an agent or another window has probably completed
 * it.
 */
function useDoneCardsRefresh(slug: string | null, active: readonly ListedCard[] | undefined): void {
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
 * Reloads the active cards and "Active Sessions" when an agent starts, asks, finishes or ends. Otherwise the card would
 * say "Review" in the old column until the next poll, and the sidebar something else than the card.
 */
export function useAgentChangesRefresh(slug: string | null, sessions: SessionMap | undefined): void {
  const states =
    sessions &&
    Object.values(sessions)
      .map(({ taskId, state, needsInput }) => `${taskId} ${state} ${needsInput}`)
      .join();
  const last = useRef<{ slug: string | null; states: string | undefined }>(undefined);
  useEffect(() => {
    const before = last.current?.slug === slug ? last.current.states : undefined;
    last.current = { slug, states };
    if (slug !== null && before !== undefined && states !== undefined && before !== states) {
      void pageCache.board.getCards.invalidate(activeCardsQuery(slug));
      void pageCache.project.activeSessions.invalidate();
    }
  }, [slug, states]);
}

/**
 * Call this after any change to cards, except after `moveCard`, `trashCards` and `reorderCards`, which reload the lists
 * themselves. Reloads the cards and sessions on the screen at once, and others when they are next shown. Covers all
 * projects, because some queries identify a project by its id and others by its slug.
 */
export async function refreshCards(): Promise<void> {
  // Loads the counts next to the projects' names. They come from the team cloud, so the caller doesn't wait for them.
  void pageCache.project.stats.invalidate();
  await Promise.all([
    pageCache.board.getCards.invalidate(),
    pageCache.board.getCard.invalidate(),
    pageCache.session.list.invalidate(),
    pageCache.project.activeSessions.invalidate(),
  ]);
}

/** Reloads a project's card lists. Resolves when all lists on the screen are newer than this call. */
export async function reloadCardLists(slug: string): Promise<void> {
  // A response that is already on its way may be older than the change. Lists that aren't shown are reloaded too,
  // otherwise they would show the old state when the user returns.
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
