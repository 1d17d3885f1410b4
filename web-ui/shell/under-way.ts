import { useMemo, useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";
import { withdrawToast } from "../kit/toast-store.js";

/**
 * Running work by name. Kept outside of the components, so that the same work can't be started again from another
 * screen.
 */
const work = new Map<string, Promise<unknown>>();
const listeners = new Listeners();

/**
 * Starts a piece of work. If one with the same name is already running, only returns null. Also removes the notice with
 * this name as its key, which reported why the last attempt failed.
 */
export async function runOnceAtATime<Result>(
  name: string,
  begin: () => Promise<Result>,
): Promise<Result | null> {
  if (work.has(name)) return null;
  withdrawToast(name);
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

/**
 * Returns the names of the running work that start with `beginning`, without that part. Returns the same list until
 * work with such a name starts or ends.
 */
export function useUnderWay(beginning: string): readonly string[] {
  const text = useSyncExternalStore(listeners.add, () =>
    [...work.keys()].filter((name) => name.startsWith(beginning)).join("\n"),
  );
  return useMemo(
    () => (text ? text.split("\n").map((name) => name.slice(beginning.length)) : []),
    [text, beginning],
  );
}
