import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { type MenuItem, MenuRows } from "./dropdown-menu.js";
import { useLayer } from "./layer.js";
import { moveBetweenRows } from "./move-between-rows.js";
import { type FloatingPosition, placeFloating } from "./place-floating.js";

export interface Point {
  x: number;
  y: number;
}

interface ContextMenuProps {
  /** Where the menu opens, in the window's coordinates. */
  at: Point;
  label: string;
  items: readonly MenuItem[];
  /** A text above the items, such as the reason why a card can't be changed. */
  note?: string;
  onClose: () => void;
}

/**
 * The menu that opens with a right click or the menu key. It covers the whole page, so that the click that closes it
 * does nothing else.
 */
export function ContextMenu({ at, label, items, note, onClose }: ContextMenuProps) {
  const root = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const [position, setPosition] = useState<FloatingPosition | null>(null);
  useLayer({ isOpen: true, element: root, onEscape: onClose });

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    const view = { width: document.documentElement.clientWidth, height: window.innerHeight };
    const size = { width: element.offsetWidth, height: element.scrollHeight };
    const box = { left: at.x, right: at.x, top: at.y, bottom: at.y };
    setPosition(placeFloating(box, view, { align: "left", placement: "below", ...size }));
  }, [at]);

  // If `MenuRows` has focused no row, focus the menu itself, so that it receives the keys.
  useEffect(() => {
    const element = panel.current;
    if (!element?.contains(document.activeElement)) element?.focus({ preventScroll: true });
  }, []);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the menu with Escape.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same.
    <div
      ref={root}
      // React passes events on to the component that opened the menu, so `onClick` and `onContextMenu` stop them.
      onPointerDown={(event) => event.target === root.current && event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation();
        if (event.target === root.current) onClose();
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        // Only a right click closes the menu, because some systems also send this event when the key that opened it is
        // released.
        if (event.button === 2) onClose();
      }}
      className="fixed inset-0 z-float"
    >
      <div
        ref={panel}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        style={position ?? { left: at.x, top: at.y }}
        onKeyDown={(event) => {
          if (event.key === "Tab") {
            event.preventDefault();
            onClose();
          } else moveBetweenRows(event);
        }}
        className="absolute min-w-44 overflow-y-auto rounded-card border border-hairline-strong bg-elev p-1 text-body text-ink shadow-float outline-none"
      >
        {note && <p className="px-2.5 py-1.5 text-muted">{note}</p>}
        <MenuRows
          items={items}
          onChoose={(item) => {
            onClose();
            item.onSelect();
          }}
        />
      </div>
    </div>,
    document.body,
  );
}

/**
 * Whether the key opens a context menu. Check this for each key press, because some systems don't send a "contextmenu"
 * event for it.
 */
export function isMenuKey({ key, shiftKey }: KeyboardEvent): boolean {
  return key === "ContextMenu" || (key === "F10" && shiftKey);
}

/** Returns where the menu opens if the user presses the menu key instead of clicking. */
export function menuPoint(element: Element): Point {
  const { left, top } = element.getBoundingClientRect();
  return { x: left + 16, y: top + Math.min(32, element.clientHeight) };
}
