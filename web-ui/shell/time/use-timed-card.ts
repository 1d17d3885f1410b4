import { type RpcOutputs, rpc } from "../../kit/rpc.js";

export type TimedCard = NonNullable<RpcOutputs["board"]["getCard"]>;
export type TimedSession = RpcOutputs["session"]["list"][string];
/** What is left to log of the card. */
export type OpenTime = RpcOutputs["time"]["openTime"];

const FRESH_MS = 30_000;
/** An answer from before knows less time than was worked. */
const ANEW = { staleTime: 0, refetchOnMount: "always" } as const;

/** What a form for a card's time begins with. Each part is undefined until it is known. */
export function useTimedCard(slug: string, cardId: string) {
  const card = rpc.board.getCard.useQuery({ slug, cardId }, ANEW);
  const time = rpc.time.openTime.useQuery({ slug, cardId }, ANEW);
  const sessions = rpc.session.list.useQuery({ slug }, ANEW);
  const destinations = rpc.time.cardDestinations.useQuery({ slug }, { staleTime: FRESH_MS });
  const general = rpc.time.destination.useQuery(undefined, { staleTime: FRESH_MS });
  const forCard = destinations.data?.[card.data?.marrowbyIssueKey ? "withTicket" : "withoutTicket"];
  const isKnown = destinations.data !== undefined || (destinations.isError && !general.isPending);
  const isFresh = card.isFetchedAfterMount || card.isError;
  return {
    card: isFresh ? card.data : undefined,
    /** Why there is no card. */
    failure: card.data ? time.error : (card.error ?? (card.data === null ? "This card is gone." : null)),
    time: time.isFetchedAfterMount ? time.data : undefined,
    session: sessions.data && Object.hasOwn(sessions.data, cardId) ? sessions.data[cardId] : undefined,
    /** Also when they can't be read: the form then begins without the session's time. */
    hasSessions: sessions.isFetchedAfterMount || sessions.isError,
    destination: isKnown ? (forCard?.destination ?? general.data?.destination ?? null) : undefined,
  };
}
