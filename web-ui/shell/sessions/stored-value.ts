import { useSyncExternalStore } from "react";
import { Listeners } from "../../kit/listeners.js";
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
  const listeners = new Listeners();
  const get = () => {
    current ??= { value: read(readStored(key)) };
    return current.value;
  };
  const set = (value: Value) => {
    current = { value };
    writeStored(key, write(value));
    listeners.tell();
  };
  return { get, set, use: () => useSyncExternalStore(listeners.add, get, get) };
}

/** How high the user made a panel, in whole pixels between its limits. */
export function storedHeight(key: string, limits: { min: number; max: number; usual: number }) {
  const { min, max, usual } = limits;
  const clamp = (height: number) => Math.min(max, Math.max(min, Math.round(height)));
  const read = (text: string | null) => {
    const height = Number.parseInt(text ?? "", 10);
    return Number.isNaN(height) ? usual : clamp(height);
  };
  const { set, use } = storedValue(key, read);
  return { min, max, read, use, set: (height: number) => set(clamp(height)) };
}
