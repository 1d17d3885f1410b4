import { getQueryKey } from "@trpc/react-query";
import { type LinkedCard, linkedCard } from "../../../common/cowork/linked-card.js";
import { isClosed } from "../../../common/records/columns.js";
import { queryClient, type RpcOutputs, rpc } from "../../kit/rpc.js";
import type { CoworkItem } from "./cowork-items.js";
import { type CoworkStatus, coworkItemStatus, type LinkedCardStatus } from "./cowork-status.js";

export type CardStatuses = RpcOutputs["coworker"]["linkedCardStatus"];

type Linked = Pick<CoworkItem, "links" | "archived">;

/** The server accepts at most this many cards per request. */
const CARDS_A_REQUEST = 200;

const NOTHING: CardStatuses = {};

/** Returns the status of the cards that carry out these items, however many there are. */
export function useCardStatuses(items: readonly Linked[], refetchInterval: number): CardStatuses {
  return rpc.useQueries(
    (query) =>
      portionsOf(linkedCards(items)).map((cards) =>
        query.coworker.linkedCardStatus({ cards }, { refetchInterval, placeholderData: knownStatuses }),
      ),
    { combine },
  );
}

/** Returns the status of an item. If the item has a card, the card's status counts. */
export function statusOfItem(
  item: Pick<CoworkItem, "status" | "isUnseen" | "links"> & { type?: string },
  statuses: CardStatuses,
): CoworkStatus {
  const cardId = linkedCard(item.links)?.cardId;
  const card = cardId && Object.hasOwn(statuses, cardId) ? statuses[cardId] : null;
  return coworkItemStatus({ ...item, status: presentStatus(item, card) }, card);
}

/** Returns the item's stored status, or the right one if that is outdated. */
function presentStatus(
  { status, links }: Pick<CoworkItem, "status" | "links">,
  card?: LinkedCardStatus | null,
) {
  // The item failed because its card couldn't be started, but the card was started or closed since.
  if (status === "failed" && card && (card.sessionState || isClosed(card.columnId))) return "handed-off";
  // This is a proposal that the user is still typing. No agent works on it.
  return status === "working" && links?.intakeKey ? "ready" : status;
}

/** Returns the cards that carry out the items, the oldest first, so that a new item only changes the last request. */
function linkedCards(items: readonly Linked[]): LinkedCard[] {
  return items.flatMap((item) => (item.archived ? [] : (linkedCard(item.links) ?? []))).reverse();
}

export function portionsOf<Item>(items: readonly Item[], size = CARDS_A_REQUEST): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}

/** Until the first response to a new request arrives, its cards keep the status from earlier responses. */
function knownStatuses(): CardStatuses {
  const queryKey = getQueryKey(rpc.coworker.linkedCardStatus, undefined, "query");
  return combine(queryClient.getQueriesData<CardStatuses>({ queryKey }).map(([, data]) => ({ data })));
}

function combine(answers: readonly { data?: CardStatuses }[]): CardStatuses {
  return answers.length === 0 ? NOTHING : Object.assign({}, ...answers.map(({ data }) => data));
}
