import { useMemo, useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";
import { takeBackToast } from "../kit/toast-store.js";

/** By name. It outlives the component that began it, so that nobody begins it again from another screen. */
const work = new Map<string, Promise<unknown>>();
const listeners = new Listeners();

/**
 * Begins a piece of work unless one of that name is under way already: then nothing happens, and null comes back. The
 * notice whose key is that name told how the last try failed, and goes.
 */
export async function onceAtATime<Result>(
  name: string,
  begin: () => Promise<Result>,
): Promise<Result | null> {
  if (work.has(name)) return null;
  takeBackToast(name);
  const task = begin();
  work.set(name, task);
  listeners.tell();
  try {
    return await task;
  } finally {
    work.delete(name);
    listeners.tell();
  }
}

export function useIsUnderWay(name: string): boolean {
  return useSyncExternalStore(listeners.add, () => work.has(name));
}

/** What is under way of the names that begin so, without that beginning. The same list until that changes. */
export function useUnderWay(beginning: string): readonly string[] {
  const text = useSyncExternalStore(listeners.add, () =>
    [...work.keys()].filter((name) => name.startsWith(beginning)).join("\n"),
  );
  return useMemo(
    () => (text ? text.split("\n").map((name) => name.slice(beginning.length)) : []),
    [text, beginning],
  );
}
