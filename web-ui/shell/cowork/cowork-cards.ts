import { type RpcOutputs, rpc } from "../../kit/rpc.js";

export type CardStatuses = RpcOutputs["coworker"]["linkedCardStatus"];

interface LinkedCard {
  slug: string;
  cardId: string;
}

/** The server takes no more at a time. */
const CARDS_A_REQUEST = 200;

/** Where cards stand that carry out Cowork's items, however many there are. */
export function useLinkedCardStatuses(cards: readonly LinkedCard[], refetchInterval: number): CardStatuses {
  return rpc.useQueries(
    (query) =>
      portionsOf(cards).map((portion) =>
        query.coworker.linkedCardStatus({ cards: portion }, { refetchInterval }),
      ),
    { combine },
  );
}

export function portionsOf<Item>(items: readonly Item[], size = CARDS_A_REQUEST): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}

function combine(answers: readonly { data?: CardStatuses }[]): CardStatuses {
  return Object.assign({}, ...answers.map(({ data }) => data));
}
