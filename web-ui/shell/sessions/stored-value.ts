import { useSyncExternalStore } from "react";
import { readStored, writeStored } from "../stored.js";

/** A choice that the browser keeps. All who show it see a change at once. */
export interface StoredValue<Value> {
  get: () => Value;
  set: (value: Value) => void;
  use: () => Value;
}

export function storedValue<Value>(
  key: string,
  /** Judges what is there: anybody can write it. Null when there is nothing. */
  read: (text: string | null) => Value,
  write: (value: Value) => string = JSON.stringify,
): StoredValue<Value> {
  let current: { value: Value } | undefined;
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  };
  const get = () => {
    current ??= { value: read(readStored(key)) };
    return current.value;
  };
  const set = (value: Value) => {
    current = { value };
    writeStored(key, write(value));
    for (const listener of listeners) listener();
  };
  return { get, set, use: () => useSyncExternalStore(subscribe, get, get) };
}
