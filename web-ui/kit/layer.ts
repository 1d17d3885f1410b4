import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import { movedItem } from "./drag/moved-item.js";
import { type LayerEntry, LayerStack } from "./layer-stack.js";

export interface Layer {
  isOpen: boolean;
  element: RefObject<HTMLElement | null>;
  /** Counts as inside, and gets the focus back. */
  trigger?: RefObject<HTMLElement | null>;
  /** Without it, Escape ends here and does nothing. */
  onEscape?: () => void;
  onPressOutside?: (target: unknown) => void;
  /** Whatever lies over the screen closes first, also when it opened before. */
  isPartOfScreen?: boolean;
}

interface OpenLayer extends LayerEntry {
  element(): HTMLElement | null;
  trigger(): HTMLElement | null;
  /** Where the focus came from, nearest first: the first that is still there gets it back. */
  openers: HTMLElement[];
}

const stack = new LayerStack<OpenLayer>();

let listening = false;

/** One listener for each, for the life of the page. */
function listen(): void {
  if (listening) return;
  listening = true;
  // Escape bubbles up to here, after all that the focused element does with it.
  window.addEventListener("keydown", (event) => stack.pressKey(event));
  // Presses are captured, since terminals and dragging keep theirs to themselves.
  window.addEventListener("pointerdown", ({ target }) => target instanceof Node && stack.press(target), true);
  // A press inside a frame never reaches this page, but takes its focus.
  window.addEventListener("blur", () => {
    const focused = document.activeElement;
    if (focused instanceof HTMLIFrameElement) stack.press(focused);
  });
}

/**
 * Something open over the page. Only the innermost layer takes Escape and presses outside.
 *
 * When it closes, the focus goes back to where it came from. A list or menu that closes because of a choice
 * calls `returnFocus(trigger)` before the choice's own function, as this does for Escape: what opens next
 * would otherwise remember a row that is gone.
 */
export function useLayer(layer: Layer): void {
  const { isOpen, element, trigger, isPartOfScreen } = layer;
  const openers = useRef<HTMLElement[] | null>(null);
  // While drawing, since a field that asks for the focus has it before any effect runs.
  if (isOpen) openers.current ??= focusTrail();
  else openers.current = null;

  const onEscape = useEffectEvent(() => {
    if (trigger && layer.onEscape) returnFocus(trigger);
    layer.onEscape?.();
  });
  const onPressOutside = useEffectEvent((target: unknown) => {
    if (trigger && layer.onPressOutside) returnFocus(trigger);
    layer.onPressOutside?.(target);
  });

  useLayoutEffect(() => {
    if (!isOpen) return;
    listen();
    const shown = element.current;
    const opener = trigger?.current ?? null;
    const entry: OpenLayer = {
      element: () => element.current ?? shown,
      trigger: () => trigger?.current ?? opener,
      openers: openers.current ?? [],
      onEscape,
      onPressOutside,
      isPartOfScreen,
    };
    const close = stack.open(entry);
    return () => {
      close();
      const isInside = shown?.contains(document.activeElement);
      if (!isInside && !isFocusLost()) return;
      giveFocusBack(entry);
      // What got the focus may itself go in this drawing, with a dialog that closes along with this layer.
      queueMicrotask(() => isFocusLost() && giveFocusBack(entry));
    };
  }, [isOpen, element, trigger, isPartOfScreen]);
}

/**
 * One step back, as the browser's Back asks for it: what lies on top closes as by Escape. A button marked with
 * `data-way-back` comes first, such as that of a dialog's step or of a screen that Escape doesn't leave. False when nothing is open.
 */
export function goBack(): boolean {
  const layer = stack.top;
  const place = layer ? layer.element() : document;
  const buttons = [...(place?.querySelectorAll<HTMLElement>("[data-way-back]") ?? [])];
  const button = buttons.findLast((other) => other.checkVisibility());
  // One that is disabled meanwhile does nothing, and neither does Back.
  if (button) button.click();
  else layer?.onEscape();
  return !!button || !!layer;
}

/** Gives the focus to what opened a list or menu, without scrolling to it. */
export function returnFocus(trigger: RefObject<HTMLElement | null>): void {
  trigger.current?.focus({ preventScroll: true });
}

/** The dialog that was opened last, if any is open. The page's own keys do nothing meanwhile. */
export function topmostModal(except?: HTMLElement | null): HTMLElement | null {
  const dialogs = [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]')];
  return dialogs.findLast((dialog) => dialog !== except) ?? null;
}

function isFocusLost(): boolean {
  return !document.activeElement || document.activeElement === document.body;
}

/** The focused element, then the openers of the layer that it lies in, in case that layer goes first. */
function focusTrail(): HTMLElement[] {
  if (typeof document === "undefined") return [];
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || isFocusLost()) return stack.top?.openers ?? [];
  const around = stack.around(focused);
  const way = around?.trigger();
  return [focused, ...(way ? [way] : []), ...(around?.openers ?? [])];
}

function giveFocusBack(closed: OpenLayer): void {
  const dialog = topmostModal(closed.element());
  for (const opener of [closed.trigger(), ...closed.openers, dialog]) {
    const target = opener?.isConnected === false ? movedItem(opener) : opener;
    // Never behind a dialog that is still open.
    if (!target?.isConnected || (dialog && !dialog.contains(target))) continue;
    target.focus({ preventScroll: true });
    if (document.activeElement === target) return;
  }
}
