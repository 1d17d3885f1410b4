import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";
import { pageStorage } from "../kit/page-storage.js";
import { APPEARANCE_KEY, type Appearance, loadAppearance } from "./appearance.js";
import { applyAppearance, resolveThemeId, systemScheme } from "./theme-engine.js";

let current = loadAppearance();
/**
 * The stored text when `current` was last read or written. If the storage holds another text, another window has
 * changed it.
 */
let knownText = storedText();
const listeners = new Listeners();

/** Returns the same object until the next change, as `useSyncExternalStore` requires. */
export function getAppearance(): Appearance {
  return current;
}

/** Saves a change, applies it to the page and notifies the listeners. */
export function setAppearance(change: Partial<Appearance>): void {
  reloadIfChanged();
  current = { ...current, ...change };
  try {
    pageStorage()?.setItem(APPEARANCE_KEY, JSON.stringify(current));
    knownText = storedText();
  } catch {
    // Without storage, the appearance lasts until the page reloads.
  }
  show();
}

/** Returns the function that removes the listener. */
export const subscribeAppearance = listeners.add;

/**
 * Applies the stored appearance. Call this once, before the first render. From then on, the page follows the system's
 * dark or light mode and changes from other windows.
 */
export function applyStoredAppearance(): void {
  applyAppearance(current);
  systemScheme()?.addEventListener("change", () => {
    if (current.themeId === "system") show();
  });
  globalThis.addEventListener?.("storage", () => {
    if (reloadIfChanged()) show();
  });
}

export function useAppearance(): Appearance {
  return useSyncExternalStore(subscribeAppearance, getAppearance, getAppearance);
}

/** Returns the id of the palette that is shown, never "system". */
export function useResolvedThemeId(): string {
  return useSyncExternalStore(subscribeAppearance, resolvedThemeId, resolvedThemeId);
}

/**
 * The snapshot for `useResolvedThemeId`. It can't be `current`, because that stays the same when the system switches
 * between dark and light.
 */
const resolvedThemeId = () => resolveThemeId(current.themeId);

function show(): void {
  applyAppearance(current);
  listeners.tell();
}

/** Reads the stored appearance again if another window has changed it. Returns whether it has. */
function reloadIfChanged(): boolean {
  const text = storedText();
  if (text === knownText) return false;
  knownText = text;
  current = loadAppearance();
  return true;
}

function storedText(): string | null {
  try {
    return pageStorage()?.getItem(APPEARANCE_KEY) ?? null;
  } catch {
    return null;
  }
}
