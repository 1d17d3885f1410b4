import { useSyncExternalStore } from "react";
import { isFocusFree } from "../../kit/focus-free.js";
import { Listeners } from "../../kit/listeners.js";

let isOn = false;
/**
 * The element that had the focus before help mode. It gets the focus back, unless the user has moved the focus
 * elsewhere.
 */
let focused: Element | null = null;
const listeners = new Listeners();

export function isHelpMode(): boolean {
  return isOn;
}

export function setHelpMode(next: boolean): void {
  if (next === isOn) return;
  isOn = next;
  if (next) focused = document.activeElement;
  else if (isFocusInHelp() && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  listeners.tell();
}

export function toggleHelpMode(): void {
  setHelpMode(!isOn);
}

export function useHelpMode(): boolean {
  return useSyncExternalStore(listeners.add, isHelpMode, () => false);
}

function isFocusInHelp(): boolean {
  return isFocusFree() || !!document.activeElement?.closest("[data-help-layer]");
}
