import { useSyncExternalStore } from "react";
import type { NavPlacement } from "../../app-modes.js";
import { isRecord, readStored, writeStored } from "../../stored.js";

const KEY = "voxbury:navLayout";

/** The entries that the user moved away from their own place. */
export type NavLayout = Readonly<Record<string, NavPlacement>>;

const UNCHANGED: NavLayout = {};

let known: { text: string | null; layout: NavLayout } = { text: null, layout: UNCHANGED };
const listeners = new Set<() => void>();

/** The same object until the stored text changes. */
export function readNavLayout(): NavLayout {
  const text = readStored(KEY);
  if (text !== known.text) known = { text, layout: parse(text) };
  return known.layout;
}

export function useNavLayout(): NavLayout {
  return useSyncExternalStore(subscribe, readNavLayout, readNavLayout);
}

export function setNavPlacement(key: string, placement: NavPlacement, own: NavPlacement): void {
  const { [key]: _, ...others } = readNavLayout();
  write(placement === own ? others : { ...others, [key]: placement });
}

export function resetNavLayout(): void {
  write(UNCHANGED);
}

function write(layout: NavLayout): void {
  if (Object.keys(layout).length > 0) writeStored(KEY, JSON.stringify(layout));
  else removeStored();
  for (const listener of listeners) listener();
}

function removeStored(): void {
  try {
    globalThis.localStorage?.removeItem(KEY);
  } catch {
    // Without storage there is nothing to take away.
  }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  // Another window; a key of null: the whole storage was emptied.
  const onStorage = ({ key }: StorageEvent) => (key === KEY || key === null) && listener();
  window.addEventListener("storage", onStorage);
  return () => {
    listeners.delete(listener);
    window.removeEventListener("storage", onStorage);
  };
}

function parse(text: string | null): NavLayout {
  try {
    const value: unknown = JSON.parse(text ?? "");
    if (!isRecord(value)) return UNCHANGED;
    return Object.fromEntries(
      Object.entries(value).filter((entry): entry is [string, NavPlacement] => isPlacement(entry[1])),
    );
  } catch {
    return UNCHANGED;
  }
}

function isPlacement(value: unknown): value is NavPlacement {
  return value === "row" || value === "more";
}
