import { useSyncExternalStore } from "react";

/** Ages are shown in minutes, so this is exact enough. */
const TICK_MS = 15_000;

let now = Date.now();
let timer: ReturnType<typeof setInterval> | undefined;
const listeners = new Set<() => void>();

/**
 * Returns a text that contains an age, and keeps it current. Without this, the age would stay the same, because a poll
 * without changes causes no render. All callers share one clock, and a component only renders when its own text
 * changes.
 */
export function useAge(textAt: (now: number) => string): string {
  return useSyncExternalStore(subscribe, () => textAt(now));
}

/** Returns the current time, for lists that depend on it. Makes the component render again at every tick. */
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
