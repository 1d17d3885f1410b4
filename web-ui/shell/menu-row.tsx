import { type ReactNode, type RefObject, useRef, useState } from "react";
import { classNames } from "../kit/class-names.js";
import { type MenuEntry, MenuRows } from "../kit/dropdown-menu.js";
import { FloatingPanel } from "../kit/floating-panel.js";
import { Icon } from "../kit/icon.js";
import { returnFocus } from "../kit/layer.js";
import { ownEvent } from "../kit/own-events.js";

interface MenuRowProps {
  menuLabel: string;
  items: readonly MenuEntry[];
  /** Whether a right click anywhere on the row opens the menu too. */
  opensOnRightClick?: boolean;
  /** The row's own button. The menu's button is next to it, because a button can't contain another one. */
  children: ReactNode;
}

export function MenuRow({ menuLabel, items, opensOnRightClick = false, children }: MenuRowProps) {
  const row = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu's button does the same for the keyboard.
    <div
      ref={row}
      data-open={isOpen ? "" : undefined}
      onContextMenu={ownEvent((event) => {
        if (!opensOnRightClick) return;
        event.preventDefault();
        setOpen(!isOpen);
      })}
      onMouseDown={ownEvent(({ button: pressed, target }) => {
        const isOnMenuButton = target instanceof Node && button.current?.contains(target);
        if (pressed === 0 && !isOnMenuButton) setOpen(false);
      })}
      className="group/row relative"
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
  /**
   * The row that the menu belongs to. A click on it counts as inside the menu, otherwise a second right click would
   * close the menu and open it again.
   */
  row: RefObject<HTMLElement | null>;
  button: RefObject<HTMLElement | null>;
  items: readonly MenuEntry[];
  onClose: () => void;
}

function RowMenu({ row, button, items, onClose }: RowMenuProps) {
  return (
    <FloatingPanel role="menu" trigger={row} align="right" onClose={onClose} className="min-w-44">
      <MenuRows
        items={items}
        onChoose={({ onSelect }) => {
          returnFocus(button);
          onClose();
          onSelect();
        }}
      />
    </FloatingPanel>
  );
}
