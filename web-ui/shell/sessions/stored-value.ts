import { useSyncExternalStore } from "react";
import { Listeners } from "../../kit/listeners.js";
import { readStored, writeStored } from "../stored.js";

/** A choice that is stored in the browser. All components that use it see a change at once. */
export interface StoredValue<Value> {
  get: () => Value;
  set: (value: Value) => void;
  use: () => Value;
}

export function storedValue<Value>(
  key: string,
  /** Parses the stored text, which is null if there is none. Must check it, because anybody can change it. */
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

/** Stores the height that the user gave a panel, in whole pixels within its limits. */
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
