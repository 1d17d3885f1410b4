import { AsyncLocalStorage } from "node:async_hooks";
import { KeyedQueue } from "../../lib/keyed-queue.js";

/** A card's turn, as the code that runs within it knows it. */
interface Turn {
  cardId: string;
  isOver: boolean;
  outer: Turn | undefined;
}

const queue = new KeyedQueue();
const turns = new AsyncLocalStorage<Turn>();

/**
 * Start, resume and completion of a card run one after another: two starts at one moment would replace each
 * other's agent. One of them may call another, which then runs within the caller's turn instead of waiting for it.
 */
export function withCard<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  const outer = turns.getStore();
  if (isWithinTurnOf(cardId, outer)) return task();
  return queue.run(cardId, () => {
    const turn: Turn = { cardId, isOver: false, outer };
    return turns.run(turn, task).finally(() => {
      // What the task left running behind it (a listener, a timer) has no part in the next turn.
      turn.isOver = true;
    });
  });
}

/** For what follows from a turn without being a part of it. Nobody within that turn may wait for it. */
export function afterCardTurn<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return turns.exit(() => withCard(cardId, task));
}

/** While a card is started, resumed or completed, its record and its column may not fit together. */
export function isCardInTurn(cardId: string): boolean {
  return queue.isBusy(cardId);
}

function isWithinTurnOf(cardId: string, turn: Turn | undefined): boolean {
  for (let current = turn; current; current = current.outer) {
    if (current.cardId === cardId && !current.isOver) return true;
  }
  return false;
}
