import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import { movedItem } from "./drag/moved-item.js";
import { type LayerEntry, LayerStack } from "./layer-stack.js";

export interface Layer {
  isOpen: boolean;
  element: RefObject<HTMLElement | null>;
  /**
   * The element that opened the layer. A press on it counts as inside, and it gets the focus back when the layer
   * closes.
   */
  trigger?: RefObject<HTMLElement | null>;
  /** Without this function, Escape does nothing while this layer is on top. */
  onEscape?: () => void;
  onPressOutside?: (target: unknown) => void;
  /**
   * Whether the layer is a part of a screen, such as a drawer. Layers above the screen close first, even if they opened
   * earlier.
   */
  isPartOfScreen?: boolean;
}

interface OpenLayer extends LayerEntry {
  element(): HTMLElement | null;
  trigger(): HTMLElement | null;
  /** Where the focus came from, the nearest element first. The first one that still exists gets the focus back. */
  openers: HTMLElement[];
}

const stack = new LayerStack<OpenLayer>();

let listening = false;

/** Adds each listener once, for the life of the page. */
function listen(): void {
  if (listening) return;
  listening = true;
  // Don't listen in the capture phase, so that the focused element can handle Escape first.
  window.addEventListener("keydown", (event) => stack.pressKey(event));
  // Listen in the capture phase, because terminals and dragging stop these events.
  window.addEventListener("pointerdown", ({ target }) => target instanceof Node && stack.press(target), true);
  // The page gets no event for a press inside a frame. But the window loses the focus to the frame, so treat that as a
  // press.
  window.addEventListener("blur", () => {
    const focused = document.activeElement;
    if (focused instanceof HTMLIFrameElement) stack.press(focused);
  });
}

/**
 * Registers something that is open above the page. Only the innermost layer gets Escape and presses outside.
 *
 * When the layer closes, the focus returns to where it came from. If a list or menu closes because the user chose
 * something, it must call `returnFocus(trigger)` before it runs the choice. Otherwise the dialog that opens next would
 * remember a row that no longer exists.
 */
export function useLayer(layer: Layer): void {
  const { isOpen, element, trigger, isPartOfScreen } = layer;
  const openers = useRef<HTMLElement[] | null>(null);
  // Read the focus during the render, because a field with `autoFocus` takes it before any effect runs.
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
      // Check again afterwards, because the element that got the focus may be removed in the same render, with a dialog
      // that closes along with this layer.
      queueMicrotask(() => isFocusLost() && giveFocusBack(entry));
    };
  }, [isOpen, element, trigger, isPartOfScreen]);
}

/**
 * Goes one step back, for the browser's Back button. Presses the button with `data-way-back` in the top layer or, if no
 * layer is open, on the screen. If there is no such button, closes the top layer like Escape. Returns false if there
 * was nothing to go back from.
 */
export function goBack(): boolean {
  const layer = stack.top;
  const root = layer ? layer.element() : document;
  const buttons = [...(root?.querySelectorAll<HTMLElement>("[data-way-back]") ?? [])];
  const button = buttons.findLast((other) => other.checkVisibility());
  // If the button is disabled, Back does nothing either.
  if (button) button.click();
  else layer?.onEscape();
  return !!button || !!layer;
}

/** Moves the focus to the element that opened a list or menu, without scrolling to it. */
export function returnFocus(trigger: RefObject<HTMLElement | null>): void {
  trigger.current?.focus({ preventScroll: true });
}

/**
 * Returns the dialog that was opened last, apart from `except`. Null if none is open. The page's keyboard shortcuts
 * must do nothing while one is open.
 */
export function topmostModal(except?: HTMLElement | null): HTMLElement | null {
  const dialogs = [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]')];
  return dialogs.findLast((dialog) => dialog !== except) ?? null;
}

function isFocusLost(): boolean {
  return !document.activeElement || document.activeElement === document.body;
}

/**
 * Returns the elements that can get the focus back when a new layer closes: the focused one and, in case the layer
 * around it closes first, that layer's openers.
 */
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
    // Never moves the focus behind a dialog that is still open.
    if (!target?.isConnected || (dialog && !dialog.contains(target))) continue;
    target.focus({ preventScroll: true });
    if (document.activeElement === target) return;
  }
}
