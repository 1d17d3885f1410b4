import { useSyncExternalStore } from "react";

/** What it tells is exact to the minute. */
const TICK_MS = 15_000;

let now = Date.now();
let timer: ReturnType<typeof setInterval> | undefined;
const listeners = new Set<() => void>();

/**
 * One clock for all that shows an age: polls that bring nothing new draw nothing, and ages would stand still. The
 * component is drawn again only when its own text changes.
 */
export function useAge(textAt: (now: number) => string): string {
  return useSyncExternalStore(subscribe, () => textAt(now));
}

/** The time itself, for lists that go by it. */
export function useNow(): number {
  return useSyncExternalStore(subscribe, () => now);
}

function subscribe(listener: () => void): () => void {
  if (listeners.size === 0) {
    now = Date.now();
    timer = setInterval(tick, TICK_MS);
  }
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

function tick(): void {
  now = Date.now();
  for (const listener of listeners) listener();
}
