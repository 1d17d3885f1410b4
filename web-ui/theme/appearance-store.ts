import { useSyncExternalStore } from "react";
import { Listeners } from "../kit/listeners.js";
import { pageStorage } from "../kit/page-storage.js";
import { APPEARANCE_KEY, type Appearance, loadAppearance } from "./appearance.js";
import { applyAppearance, resolveThemeId, systemScheme } from "./theme-engine.js";

let current = loadAppearance();
/** What the storage held when `current` was read or written: another text is another window's change. */
let knownText = storedText();
const listeners = new Listeners();

/** The same object until the next change. */
export function getAppearance(): Appearance {
  return current;
}

/** Saves, shows and tells a change at once. */
export function setAppearance(change: Partial<Appearance>): void {
  takeOverStored();
  current = { ...current, ...change };
  try {
    pageStorage()?.setItem(APPEARANCE_KEY, JSON.stringify(current));
    knownText = storedText();
  } catch {
    // Without storage the look lasts until the page reloads.
  }
  show();
}

/** Returns the function that removes the listener. */
export const subscribeAppearance = listeners.add;

/** Called once, before the first drawing. From then on the page follows the machine's scheme and its other windows. */
export function applyStoredAppearance(): void {
  applyAppearance(current);
  systemScheme()?.addEventListener("change", () => {
    if (current.themeId === "system") show();
  });
  globalThis.addEventListener?.("storage", () => {
    if (takeOverStored()) show();
  });
}

export function useAppearance(): Appearance {
  return useSyncExternalStore(subscribeAppearance, getAppearance, getAppearance);
}

/** The id of the palette that the record asks for. */
export function useResolvedThemeId(): string {
  return useSyncExternalStore(subscribeAppearance, resolvedThemeId, resolvedThemeId);
}

/** By its value, since the machine's scheme can change while the record stays. */
const resolvedThemeId = () => resolveThemeId(current.themeId);

function show(): void {
  applyAppearance(current);
  listeners.tell();
}

/** Whether another window has changed the record since this one last looked. */
function takeOverStored(): boolean {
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
