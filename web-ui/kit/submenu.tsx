import { type CSSProperties, type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { MenuItem } from "./dropdown-menu.js";
import { Icon } from "./icon.js";
import { MenuItemRow, menuRowClasses } from "./menu-item-row.js";
import { moveBetweenRows } from "./move-between-rows.js";

export interface SubmenuItem {
  label: string;
  id?: string;
  startsGroup?: boolean;
  danger?: undefined;
  items: readonly MenuItem[];
  /** Shown if there are no items. */
  emptyText: string;
}

interface SubmenuProps {
  submenu: SubmenuItem;
  onChoose: (item: MenuItem) => void;
}

const WIDTH_PX = 192;
const MAX_HEIGHT_PX = 256;
const GAP_PX = 4;
const MARGIN_PX = 8;

/**
 * A menu entry that opens another menu beside it when the user points at it, clicks it or presses the right arrow key.
 * The left arrow key closes that menu.
 */
export function Submenu({ submenu, onChoose }: SubmenuProps) {
  const { label, items, emptyText } = submenu;
  const entry = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const [panelPosition, setPanelPosition] = useState<CSSProperties | null>(null);
  /** Whether the user opened the menu with the keyboard. Only then does its first row get the focus. */
  const isByKey = useRef(false);

  const open = (byKey: boolean) => {
    const box = entry.current?.getBoundingClientRect();
    if (!box) return;
    isByKey.current = byKey;
    setPanelPosition(placeBeside(box, window.innerHeight));
  };
  const close = () => {
    if (panel.current?.contains(document.activeElement)) entry.current?.focus({ preventScroll: true });
    setPanelPosition(null);
  };
  const isOpen = panelPosition !== null;
  useLayoutEffect(() => {
    if (isOpen && isByKey.current) panel.current?.querySelector<HTMLElement>("[data-row]")?.focus();
  }, [isOpen]);

  const onEntryKey = (event: KeyboardEvent) => {
    if (event.key === "ArrowRight") {
      event.preventDefault();
      open(true);
      // If the menu is already open, because the pointer is over it, focus its first row here.
      panel.current?.querySelector<HTMLElement>("[data-row]")?.focus();
    } else if (event.key.startsWith("Arrow")) {
      // Close the menu at once. The outer menu handles the key next, and would otherwise move to one of the rows in
      // here.
      flushSync(close);
    }
  };
  const onPanelKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === "ArrowLeft" || event.key === "Escape") {
      event.preventDefault();
      close();
    } else moveBetweenRows(event);
  };
  return (
    <div onPointerEnter={() => isOpen || open(false)} onPointerLeave={close}>
      <button
        ref={entry}
        type="button"
        role="menuitem"
        data-row=""
        tabIndex={-1}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        // Enter and Space cause a click whose `detail` is 0. They open the menu, but never close it.
        onClick={({ detail }) => (isOpen && detail > 0 ? close() : open(detail === 0))}
        onKeyDown={onEntryKey}
        className={menuRowClasses}
      >
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <Icon name="chevron-right" className="size-3 text-muted" />
      </button>
      {panelPosition && (
        // The submenu is inside the outer menu, so that a press on it doesn't close that menu. Its fixed position keeps
        // it from being cut off.
        <div
          ref={panel}
          role="menu"
          aria-label={label}
          onKeyDown={onPanelKey}
          className="fixed z-float"
          style={panelPosition}
        >
          <div className="max-h-64 overflow-y-auto rounded-card border border-hairline-strong bg-elev p-1 shadow-float">
            {items.map((item) => (
              <MenuItemRow key={item.id ?? item.label} item={item} onChoose={onChoose} />
            ))}
            {items.length === 0 && <p className="px-2.5 py-1.5 text-muted">{emptyText}</p>}
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * Returns the submenu's position. The gap is part of the submenu, otherwise the pointer would leave the menu on its way
 * across.
 */
function placeBeside(entry: DOMRect, viewHeight: number): CSSProperties {
  const isLeft = entry.left - WIDTH_PX - GAP_PX >= MARGIN_PX;
  const top = Math.max(MARGIN_PX, Math.min(entry.top, viewHeight - MAX_HEIGHT_PX - MARGIN_PX));
  const width = WIDTH_PX + GAP_PX;
  return isLeft
    ? { top, width, left: entry.left - width, paddingRight: GAP_PX }
    : { top, width, left: entry.right, paddingLeft: GAP_PX };
}
