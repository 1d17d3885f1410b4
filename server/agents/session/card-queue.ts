import { AsyncLocalStorage } from "node:async_hooks";
import { KeyedQueue } from "../../lib/keyed-queue.js";

/** A card's turn, as the code that runs within it knows it. */
interface Turn {
  cardId: string;
  isOver: boolean;
  /** A person has stopped the card since the turn was asked for. */
  isStopped: boolean;
  outer: Turn | undefined;
}

const queue = new KeyedQueue();
const stops = new KeyedQueue();
const turns = new AsyncLocalStorage<Turn>();
/** Of each card those that are under way or still wait. */
const openTurns = new Map<string, Set<Turn>>();

/**
 * Start, resume and completion of a card run one after another: two starts at one moment would replace each
 * other's agent. One of them may call another, which then runs within the caller's turn instead of waiting for it.
 */
export function withCard<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  const outer = turns.getStore();
  if (turnOf(cardId, outer)) return task();
  const turn: Turn = { cardId, isOver: false, isStopped: false, outer };
  const open = openTurns.get(cardId) ?? new Set();
  openTurns.set(cardId, open.add(turn));
  const begin = () => (stops.isBusy(cardId) ? stops.run(cardId, () => undefined).then(task) : task());
  return queue.run(cardId, () =>
    turns.run(turn, begin).finally(() => {
      // What the task left running behind it (a listener, a timer) has no part in the next turn.
      turn.isOver = true;
      open.delete(turn);
      if (open.size === 0) openTurns.delete(cardId);
    }),
  );
}

/** The same for what must not meet what is done with other cards. Of two that would wait for each other, one goes on. */
export function inTurnsOf<T>(cardIds: readonly string[], task: () => Promise<T>): Promise<T> {
  const [first, ...others] = cardIds;
  if (first === undefined) return task();
  const next = () => inTurnsOf(others, task);
  return waitsFor(first, turns.getStore()) ? next() : withCard(first, next);
}

/** Whether what is done with a card waits for one whose turn this is. */
function waitsFor(cardId: string, own: Turn | undefined): boolean {
  const asked = [...openTurns.values()].flatMap((open) => [...open]);
  return asked.some(
    (turn) => turnOf(cardId, turn.outer) && (turnOf(turn.cardId, own) || waitsFor(turn.cardId, own)),
  );
}

/** Lets the starts of a card end that are under way or wait. False when nothing is done with the card. */
export function stopCardTurns(cardId: string): boolean {
  const open = openTurns.get(cardId) ?? [];
  for (const turn of open) turn.isStopped = true;
  return openTurns.has(cardId);
}

/**
 * Ends a card's agent beside the card's turns. One that begins meanwhile waits: it would take the dying agent for a
 * living one.
 */
export function whileStopping<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return stops.run(cardId, task);
}

/** Whether a person has stopped the card in whose turn this is asked. */
export function isCardStopped(cardId: string): boolean {
  return turnOf(cardId, turns.getStore())?.isStopped ?? false;
}

/** For what follows from a turn without being a part of it. Nobody within that turn may wait for it. */
export function afterCardTurn<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return turns.exit(() => withCard(cardId, task));
}

/** While a card is started, resumed or completed, its record and its column may not fit together. */
export function isCardInTurn(cardId: string): boolean {
  return queue.isBusy(cardId);
}

function turnOf(cardId: string, turn: Turn | undefined): Turn | null {
  for (let current = turn; current; current = current.outer) {
    if (current.cardId === cardId && !current.isOver) return current;
  }
  return null;
}
