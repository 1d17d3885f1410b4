import { AsyncLocalStorage } from "node:async_hooks";
import { KeyedQueue } from "../../lib/keyed-queue.js";

/** A card's lock that a task holds or waits for. */
interface CardLock {
  cardId: string;
  isOver: boolean;
  /** Whether a user has stopped the card since the lock was requested. */
  isStopped: boolean;
  outer: CardLock | undefined;
}

const queue = new KeyedQueue();
const stops = new KeyedQueue();
const heldLock = new AsyncLocalStorage<CardLock>();
/** The locks that are held or waited for, by card. */
const openLocks = new Map<string, Set<CardLock>>();

/**
 * Runs a task while holding a card's lock. Starting, resuming and completing a card need it, because two starts at once
 * would replace each other's agent. If the caller already holds the lock, the task runs at once.
 */
export function withCardLock<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  const outer = heldLock.getStore();
  if (findLock(cardId, outer)) return task();
  const cardLock: CardLock = { cardId, isOver: false, isStopped: false, outer };
  const open = openLocks.get(cardId) ?? new Set();
  openLocks.set(cardId, open.add(cardLock));
  const begin = () => (stops.isBusy(cardId) ? stops.run(cardId, () => undefined).then(task) : task());
  return queue.run(cardId, () =>
    heldLock.run(cardLock, begin).finally(() => {
      // If the task has left something running, such as a listener or a timer, that no longer holds the lock.
      cardLock.isOver = true;
      open.delete(cardLock);
      if (open.size === 0) openLocks.delete(cardId);
    }),
  );
}

/**
 * Like `withCardLock`, for several cards. If two tasks would wait for each other, one of them continues without the
 * other's lock.
 */
export function withCardLocks<T>(cardIds: readonly string[], task: () => Promise<T>): Promise<T> {
  const [first, ...others] = cardIds;
  if (first === undefined) return task();
  const next = () => withCardLocks(others, task);
  return waitsFor(first, heldLock.getStore()) ? next() : withCardLock(first, next);
}

/** Checks whether a task that holds this card's lock waits for a lock that we hold, directly or through other tasks. */
function waitsFor(cardId: string, own: CardLock | undefined): boolean {
  const asked = [...openLocks.values()].flatMap((open) => [...open]);
  return asked.some(
    (cardLock) =>
      findLock(cardId, cardLock.outer) && (findLock(cardLock.cardId, own) || waitsFor(cardLock.cardId, own)),
  );
}

/** Tells all running and waiting starts of a card to end. False if there is nothing to stop. */
export function stopCardStarts(cardId: string): boolean {
  const open = openLocks.get(cardId) ?? [];
  for (const cardLock of open) cardLock.isStopped = true;
  return openLocks.has(cardId);
}

/**
 * Runs a task that ends a card's agent, without waiting for the card's lock. Other tasks that get the lock meanwhile
 * wait until the agent has ended, otherwise they would think that it's still running.
 */
export function whileStopping<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return stops.run(cardId, task);
}

/** Checks whether a user has stopped the card whose lock the caller holds. */
export function isCardStopped(cardId: string): boolean {
  return findLock(cardId, heldLock.getStore())?.isStopped ?? false;
}

/**
 * Runs a task once the card's lock is free, separately from the caller. A caller that holds the lock must not wait for
 * the task, because it would never start.
 */
export function whenCardUnlocked<T>(cardId: string, task: () => Promise<T>): Promise<T> {
  return heldLock.exit(() => withCardLock(cardId, task));
}

/**
 * Checks whether a card's lock is held. During that time, its session record and its column may contradict each other.
 */
export function isCardLocked(cardId: string): boolean {
  return queue.isBusy(cardId);
}

function findLock(cardId: string, cardLock: CardLock | undefined): CardLock | null {
  for (let current = cardLock; current; current = current.outer) {
    if (current.cardId === cardId && !current.isOver) return current;
  }
  return null;
}
