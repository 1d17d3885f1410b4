import { Fragment, type ReactNode, useEffect, useRef, useState } from "react";
import { Button, type ButtonVariant } from "./button.js";
import { FloatingPanel } from "./floating-panel.js";
import { returnFocus } from "./layer.js";
import { MenuItemRow } from "./menu-item-row.js";
import { Submenu, type SubmenuItem } from "./submenu.js";

export interface MenuItem {
  label: string;
  /** Needed if the menu has several items with the same label. */
  id?: string;
  /** Draws a line above this item. */
  startsGroup?: boolean;
  onSelect: () => void;
  icon?: ReactNode;
  badge?: ReactNode;
  danger?: boolean;
  disabled?: boolean;
  title?: string;
  /** Whether this item is the current view, in a menu that switches between views. */
  isCurrent?: boolean;
}

export type MenuEntry = MenuItem | SubmenuItem;

export interface DropdownMenuProps {
  trigger: ReactNode;
  items: readonly MenuEntry[];
  align?: "left" | "right";
  triggerVariant?: ButtonVariant;
  triggerClassName?: string;
  triggerTitle?: string;
  /** The reason why the menu can't be opened now. */
  obstacle?: string | null;
  /** The accessible name of a trigger that shows only an icon. */
  triggerLabel?: string;
  placement?: "below" | "above";
}

export function DropdownMenu(props: DropdownMenuProps) {
  const { trigger, items, align, triggerVariant = "secondary", placement } = props;
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  if (items.length === 0) return null;
  return (
    <>
      <Button
        ref={button}
        type="button"
        size="sm"
        variant={triggerVariant}
        className={props.triggerClassName}
        title={props.triggerTitle}
        obstacle={props.obstacle}
        aria-label={props.triggerLabel}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {trigger}
      </Button>
      {isOpen && (
        <FloatingPanel
          role="menu"
          trigger={button}
          align={align}
          placement={placement}
          onClose={() => setOpen(false)}
          maxHeight="70vh"
          className="min-w-44"
        >
          <MenuRows
            items={items}
            onChoose={(item) => {
              returnFocus(button);
              setOpen(false);
              item.onSelect();
            }}
          />
        </FloatingPanel>
      )}
    </>
  );
}

/** Separates the dangerous items, because menus show them last, below a line. */
export function sortMenuItems<Item extends { danger?: boolean }>(
  items: readonly Item[],
): { safe: Item[]; dangerous: Item[] } {
  return { safe: items.filter((item) => !item.danger), dangerous: items.filter((item) => item.danger) };
}

/** The rows of an open menu. The first one gets the focus. */
export function MenuRows({
  items,
  onChoose,
}: {
  items: readonly MenuEntry[];
  onChoose: (item: MenuItem) => void;
}) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector<HTMLElement>("[data-row]:not(:disabled)")?.focus({ preventScroll: true });
  }, []);
  const { safe, dangerous } = sortMenuItems(items);
  const row = (item: MenuEntry) => (
    <Fragment key={item.id ?? item.label}>
      {item.startsGroup && <hr className="my-1 border-hairline" />}
      {"items" in item ? (
        <Submenu submenu={item} onChoose={onChoose} />
      ) : (
        <MenuItemRow item={item} onChoose={onChoose} />
      )}
    </Fragment>
  );
  return (
    <div ref={list}>
      {safe.map(row)}
      {safe.length > 0 && dangerous.length > 0 && <hr className="my-1 border-hairline" />}
      {dangerous.map(row)}
    </div>
  );
}
