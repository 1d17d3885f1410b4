import { useMemo, useSyncExternalStore } from "react";

/** By name. It outlives the component that began it, so that nobody begins it again from another screen. */
const work = new Map<string, Promise<unknown>>();
const listeners = new Set<() => void>();

/** Begins a piece of work unless one of that name is under way already: then nothing happens, and null comes back. */
export async function onceAtATime<Result>(
  name: string,
  begin: () => Promise<Result>,
): Promise<Result | null> {
  if (work.has(name)) return null;
  const task = begin();
  work.set(name, task);
  tell();
  try {
    return await task;
  } finally {
    work.delete(name);
    tell();
  }
}

export function useIsUnderWay(name: string): boolean {
  return useSyncExternalStore(subscribe, () => work.has(name));
}

/** What is under way of the names that begin so, without that beginning. The same list until that changes. */
export function useUnderWay(beginning: string): readonly string[] {
  const text = useSyncExternalStore(subscribe, () =>
    [...work.keys()].filter((name) => name.startsWith(beginning)).join("\n"),
  );
  return useMemo(
    () => (text ? text.split("\n").map((name) => name.slice(beginning.length)) : []),
    [text, beginning],
  );
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function tell(): void {
  for (const listener of listeners) listener();
}
