import { AsyncLocalStorage } from "node:async_hooks";
import { KeyedQueue } from "../../lib/keyed-queue.js";

/** A card's lock that a task holds or waits for. */
interface Turn {
  cardId: string;
  isOver: boolean;
  /** A user has stopped the card since the lock was requested. */
  isStopped: boolean;
  outer: Turn | undefined;
}

const queue = new KeyedQueue();
const stops = new KeyedQueue();
const turns = new AsyncLocalStorage<Turn>();
/** The locks that are held or waited for, by card. */
const openTurns = new Map<string, Set<Turn>>();

/**
 * Runs a task while holding a card's lock. Starting, resuming and completing a card need it, because two starts at once
 * would replace each other's agent. If the caller already holds the lock, the task runs at once.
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
      // If the task has left something running, such as a listener or a timer, that no longer holds the lock.
      turn.isOver = true;
      open.delete(turn);
      if (open.size === 0) openTurns.delete(cardId);
    }),
  );
}

/**
 * The same for the locks of several cards. If two tasks would wait for each other, one of them continues without the
 * other's lock.
 */
export function inTurnsOf<T>(cardIds: readonly string[], task: () => Promise<T>): Promise<T> {
  const [first, ...others] = cardIds;
  if (first === undefined) return task();
  const next = () => inTurnsOf(others, task);
  return waitsFor(first, turns.getStore()) ? next() : withCard(first, next);
}

/** Checks whether a task that holds this card's lock waits for a lock that we hold, directly or through other tasks. */
function waitsFor(cardId: string, own: Turn | undefined): boolean {
  const asked = [...openTurns.values()].flatMap((open) => [...open]);
  return asked.some(
    (turn) => turnOf(cardId, turn.outer) && (turnOf(turn.cardId, own) || waitsFor(turn.cardId, own)),
  );
}

/** Tells all running and waiting starts of a card to end. False if there is nothing to stop. */
export function stopCardTurns(cardId: string): boolean {
  const open = openTurns.get(cardId) ?? [];
  for (const turn of open) turn.isStopped = true;
  return openTurns.has(cardId);
}

/**
 * Ends a card's agent without waiting for the card's lock. Tasks that get the lock meanwhile wait, because they would
 * think that the ending agent is still running.
 */
export function whileStopping<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return stops.run(cardId, task);
}

/** Checks whether a user has stopped the card whose lock the caller holds. */
export function isCardStopped(cardId: string): boolean {
  return turnOf(cardId, turns.getStore())?.isStopped ?? false;
}

/**
 * Runs a task once the card's lock is free, separately from the caller. A caller that holds the lock must not wait for
 * it.
 */
export function afterCardTurn<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return turns.exit(() => withCard(cardId, task));
}

/**
 * Checks whether a card's lock is held. During that time, its session record and its column may contradict each other.
 */
export function isCardInTurn(cardId: string): boolean {
  return queue.isBusy(cardId);
}

function turnOf(cardId: string, turn: Turn | undefined): Turn | null {
  for (let current = turn; current; current = current.outer) {
    if (current.cardId === cardId && !current.isOver) return current;
  }
  return null;
}
