import { useSyncExternalStore } from "react";
import { Listeners } from "../../../kit/listeners.js";
import type { NavPlacement } from "../../app-modes.js";
import { onStored, readStored, recordOf, writeStored } from "../../stored.js";

const KEY = "voxbury:navLayout";

/** The entries that the user moved away from their default position, by key. */
export type NavLayout = Readonly<Record<string, NavPlacement>>;

const UNCHANGED: NavLayout = {};

let known: { text: string | null; layout: NavLayout } = { text: null, layout: UNCHANGED };
const listeners = new Listeners();

/**
 * Returns the same object until the stored text changes, otherwise `useSyncExternalStore` would make React render
 * endlessly.
 */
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
  // If the browser refuses its storage, this keeps the layout until the page is loaded again.
  known = { text: readStored(KEY), layout };
  listeners.tell();
}

function removeStored(): void {
  try {
    globalThis.localStorage?.removeItem(KEY);
  } catch {
    // Without storage there is nothing to remove.
  }
}

function subscribe(listener: () => void): () => void {
  const stops = [listeners.add(listener), onStored(KEY, listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

function parse(text: string | null): NavLayout {
  return Object.fromEntries(
    Object.entries(recordOf(text)).filter((entry): entry is [string, NavPlacement] => isPlacement(entry[1])),
  );
}

function isPlacement(value: unknown): value is NavPlacement {
  return value === "row" || value === "more";
}
