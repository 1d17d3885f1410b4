import { getQueryKey } from "@trpc/react-query";
import { type LinkedCard, linkedCard } from "../../../common/cowork/linked-card.js";
import { isClosed } from "../../../common/records/columns.js";
import { queryClient, type RpcOutputs, rpc } from "../../kit/rpc.js";
import type { CoworkItem } from "./cowork-items.js";
import { type CoworkStatus, coworkItemStatus, type LinkedCardStatus } from "./cowork-status.js";

export type CardStatuses = RpcOutputs["coworker"]["linkedCardStatus"];

type Linked = Pick<CoworkItem, "links" | "archived">;

/** The server takes no more at a time. */
const CARDS_A_REQUEST = 200;

const NOTHING: CardStatuses = {};

/** Where the cards stand that carry out these items, however many there are. */
export function useCardStatuses(items: readonly Linked[], refetchInterval: number): CardStatuses {
  return rpc.useQueries(
    (query) =>
      portionsOf(linkedCards(items)).map((cards) =>
        query.coworker.linkedCardStatus({ cards }, { refetchInterval, placeholderData: knownStatuses }),
      ),
    { combine },
  );
}

/** What an item waits for, by its card where it has one. */
export function statusOfItem(
  item: Pick<CoworkItem, "status" | "isUnseen" | "links"> & { type?: string },
  statuses: CardStatuses,
): CoworkStatus {
  const cardId = linkedCard(item.links)?.cardId;
  const card = cardId && Object.hasOwn(statuses, cardId) ? statuses[cardId] : null;
  return coworkItemStatus({ ...item, status: presentStatus(item, card) }, card);
}

/** What an item was noted with may have been overtaken. */
function presentStatus(
  { status, links }: Pick<CoworkItem, "status" | "links">,
  card?: LinkedCardStatus | null,
) {
  // The first start was refused, and somebody has made up for it since.
  if (status === "failed" && card && (card.sessionState || isClosed(card.columnId))) return "handed-off";
  // Nobody works on a proposal but the person who types it.
  return status === "working" && links?.intakeKey ? "ready" : status;
}

/** The oldest item's first: a new item then changes the last portion alone. */
function linkedCards(items: readonly Linked[]): LinkedCard[] {
  return items.flatMap((item) => (item.archived ? [] : (linkedCard(item.links) ?? []))).reverse();
}

export function portionsOf<Item>(items: readonly Item[], size = CARDS_A_REQUEST): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}

/** While the first answer to a new portion is on its way, its cards keep what earlier ones said of them. */
function knownStatuses(): CardStatuses {
  const queryKey = getQueryKey(rpc.coworker.linkedCardStatus, undefined, "query");
  return combine(queryClient.getQueriesData<CardStatuses>({ queryKey }).map(([, data]) => ({ data })));
}

function combine(answers: readonly { data?: CardStatuses }[]): CardStatuses {
  return answers.length === 0 ? NOTHING : Object.assign({}, ...answers.map(({ data }) => data));
}
