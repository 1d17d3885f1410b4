import { type RpcOutputs, rpc } from "../../kit/rpc.js";

export type TimedCard = NonNullable<RpcOutputs["board"]["getCard"]>;
export type TimedSession = RpcOutputs["session"]["list"][string];
/** The card's time that still has to be logged. */
export type OpenTime = RpcOutputs["time"]["openTime"];

const FRESH_MS = 30_000;
/** Ignores cached responses, because they would contain less time than was worked by now. */
const UNCACHED = { staleTime: 0, refetchOnMount: "always" } as const;

/** Loads what a form for a card's time starts with. Each part is undefined until it is loaded. */
export function useTimedCard(slug: string, cardId: string) {
  const card = rpc.board.getCard.useQuery({ slug, cardId }, UNCACHED);
  const time = rpc.time.openTime.useQuery({ slug, cardId }, UNCACHED);
  const sessions = rpc.session.list.useQuery({ slug }, UNCACHED);
  const destinations = rpc.time.cardDestinations.useQuery({ slug }, { staleTime: FRESH_MS });
  const general = rpc.time.destination.useQuery(undefined, { staleTime: FRESH_MS });
  const forCard = destinations.data?.[card.data?.marrowbyIssueKey ? "withTicket" : "withoutTicket"];
  const isKnown = destinations.data !== undefined || (destinations.isError && !general.isPending);
  const isFresh = card.isFetchedAfterMount || card.isError;
  return {
    card: isFresh ? card.data : undefined,
    /** Why the card or its time couldn't be loaded. */
    failure: card.data ? time.error : (card.error ?? (card.data === null ? "This card is gone." : null)),
    time: time.isFetchedAfterMount ? time.data : undefined,
    session: sessions.data && Object.hasOwn(sessions.data, cardId) ? sessions.data[cardId] : undefined,
    /**
     * Whether loading the sessions has ended. If they couldn't be loaded, the form starts without the values of the
     * session.
     */
    hasSessions: sessions.isFetchedAfterMount || sessions.isError,
    destination: isKnown ? (forCard?.destination ?? general.data?.destination ?? null) : undefined,
  };
}
