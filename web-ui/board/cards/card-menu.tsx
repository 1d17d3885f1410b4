import { Fragment, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { classNames } from "../../kit/class-names.js";
import type { MenuItem } from "../../kit/dropdown-menu.js";
import { useLayer } from "../../kit/layer.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { type FloatingPlace, placeFloating } from "../../kit/place-floating.js";

export interface Point {
  x: number;
  y: number;
}

interface CardMenuProps {
  /** In the window. */
  at: Point;
  label: string;
  items: readonly MenuItem[];
  /** In place of items. */
  note?: string;
  onClose: () => void;
}

/** The menu of a right click. It lies over the whole page, so the click that closes it does nothing else. */
export function CardMenu({ at, label, items, note, onClose }: CardMenuProps) {
  const root = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<FloatingPlace | null>(null);
  useLayer({ isOpen: true, element: root, onEscape: onClose });

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    const view = { width: document.documentElement.clientWidth, height: window.innerHeight };
    const size = { width: element.offsetWidth, height: element.scrollHeight };
    const box = { left: at.x, right: at.x, top: at.y, bottom: at.y };
    setPlace(placeFloating(box, view, { align: "left", placement: "below", ...size }));
  }, [at]);

  useEffect(() => {
    const element = panel.current;
    (element?.querySelector<HTMLElement>("[data-row]") ?? element)?.focus({ preventScroll: true });
  }, []);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the menu with Escape.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same.
    <div
      ref={root}
      onPointerDown={(event) => event.target === root.current && event.preventDefault()}
      onClick={onClose}
      onContextMenu={(event) => {
        event.preventDefault();
        // Some systems send this also for the key that opened the menu, when it is let go.
        if (event.button === 2) onClose();
      }}
      className="fixed inset-0 z-float"
    >
      <div
        ref={panel}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        style={place ?? { left: at.x, top: at.y }}
        onKeyDown={(event) => {
          if (event.key === "Tab") {
            event.preventDefault();
            onClose();
          } else moveBetweenRows(event);
        }}
        className="absolute min-w-44 overflow-y-auto rounded-card border border-hairline-strong bg-elev p-1 text-body text-ink shadow-float outline-none"
      >
        {note && <p className="px-2.5 py-1.5 text-muted">{note}</p>}
        {items.map((item) => (
          <Fragment key={item.label}>
            {item.danger && <hr className="my-1 border-hairline" />}
            <button
              type="button"
              role="menuitem"
              data-row=""
              tabIndex={-1}
              onClick={item.onSelect}
              className={classNames(
                "focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2.5 text-left transition-colors",
                "hover:bg-surface-2 focus:bg-surface-2",
                item.danger && "text-blocked",
              )}
            >
              {item.label}
            </button>
          </Fragment>
        ))}
      </div>
    </div>,
    document.body,
  );
}
