/*
 * Puts a row's own button next to a dots button that opens a menu of actions, and keeps the open
 * state in the row. The dots button and, where allowed, a right click toggle that state. The menu
 * is mounted only while it is open, so its focus effect runs at each opening. An entry that is
 * chosen hands the focus back, closes the menu and then runs its action.
 */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { classNames } from "../../../kit/class-names.js";
import { type MenuItem, sortMenuItems } from "../../../kit/dropdown-menu.js";
import { FloatingPanel } from "../../../kit/floating-panel.js";
import { Icon } from "../../../kit/icon.js";
import { returnFocus } from "../../../kit/layer.js";
import { ownEvent } from "../../../kit/own-events.js";

interface MenuRowProps {
  menuLabel: string;
  items: readonly MenuItem[];
  /** A right click anywhere on the row does the same as its button. */
  opensOnRightClick?: boolean;
  className?: string;
  /** The row's own button. It can't contain that of the menu, so the two stand side by side. */
  children: ReactNode;
}

export function MenuRow({ menuLabel, items, opensOnRightClick = false, className, children }: MenuRowProps) {
  const row = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's button does the same for the keyboard.
    <div
      ref={row}
      data-open={isOpen ? "" : undefined}
      onContextMenu={ownEvent((event) => {
        // Without the option, the event is left alone and the browser shows its own context menu.
        if (!opensOnRightClick) return;
        event.preventDefault();
        setOpen(!isOpen);
      })}
      onMouseDown={ownEvent(({ button: pressed, target }) => {
        // A press on the menu button must not close the menu here, because the click that follows
        // would find it closed and open it again. For the same reason only the primary button (0)
        // closes it: a right press is followed by the context menu event, which does the toggling.
        const isOnMenuButton = target instanceof Node && button.current?.contains(target);
        if (pressed === 0 && !isOnMenuButton) setOpen(false);
      })}
      className={classNames("group/row relative", className)}
    >
      {children}
      <button
        ref={button}
        type="button"
        title={menuLabel}
        aria-label={menuLabel}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className={classNames(
          "absolute top-1 right-1 flex size-6 items-center justify-center rounded-control text-muted opacity-0 transition-colors",
          "hover:bg-hairline hover:text-ink group-hover/row:opacity-100 group-data-open/row:opacity-100 group-has-focus-visible/row:opacity-100",
        )}
      >
        <Icon name="menu-dots" />
      </button>
      {isOpen && <RowMenu row={row} button={button} items={items} onClose={() => setOpen(false)} />}
    </div>
  );
}

interface RowMenuProps {
  /** All of it counts as inside the menu: a second right click would else close it and open it again. */
  row: RefObject<HTMLElement | null>;
  /**
   * Gets the focus back when an entry is chosen.
   */
  button: RefObject<HTMLElement | null>;
  items: readonly MenuItem[];
  onClose: () => void;
}

function RowMenu({ row, button, items, onClose }: RowMenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Entries have tabIndex -1, so the focus has to be put into the menu by code. The first match
    // is the first safe entry, or the first dangerous one if there are no safe ones.
    list.current?.querySelector<HTMLElement>("[data-row]")?.focus({ preventScroll: true });
  }, []);
  const { safe, dangerous } = sortMenuItems(items);
  // The label is also the React key, so two entries in the same part of a menu can't share one.
  const entry = ({ label, danger, onSelect }: MenuItem) => (
    <button
      key={label}
      type="button"
      role="menuitem"
      data-row=""
      tabIndex={-1}
      onClick={() => {
        // The focus goes back before the action runs, so that an action that moves the focus
        // itself, for example into a dialog, has the last word.
        returnFocus(button);
        onClose();
        onSelect();
      }}
      className={classNames(
        "focus-inset flex min-h-8 w-full items-center rounded-control px-2.5 text-left transition-colors",
        "hover:bg-surface-2 focus:bg-surface-2",
        danger && "text-blocked",
      )}
    >
      {label}
    </button>
  );
  return (
    <FloatingPanel role="menu" trigger={row} align="right" onClose={onClose} className="min-w-44">
      <div ref={list}>
        {safe.map(entry)}
        <hr className="my-1 border-hairline" />
        {dangerous.map(entry)}
      </div>
    </FloatingPanel>
  );
}
