import { type ReactNode, useEffect, useRef, useState } from "react";
import { Button, type ButtonVariant } from "./button.js";
import { classNames } from "./class-names.js";
import { FloatingPanel } from "./floating-panel.js";
import { returnFocus } from "./layer.js";

export interface MenuItem {
  /** Unique within its menu. */
  label: string;
  onSelect: () => void;
  icon?: ReactNode;
  badge?: ReactNode;
  danger?: boolean;
  disabled?: boolean;
  title?: string;
}

export interface DropdownMenuProps {
  trigger: ReactNode;
  items: readonly MenuItem[];
  align?: "left" | "right";
  triggerVariant?: ButtonVariant;
  triggerClassName?: string;
  triggerTitle?: string;
  /** For a trigger that shows only an icon. */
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

/** What can't be undone stands last, behind a line. */
export function sortMenuItems(items: readonly MenuItem[]): { safe: MenuItem[]; dangerous: MenuItem[] } {
  return { safe: items.filter((item) => !item.danger), dangerous: items.filter((item) => item.danger) };
}

/** The rows of an open menu. The first takes the focus. */
export function MenuRows({
  items,
  onChoose,
}: {
  items: readonly MenuItem[];
  onChoose: (item: MenuItem) => void;
}) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector<HTMLElement>("[data-row]:not(:disabled)")?.focus({ preventScroll: true });
  }, []);
  const { safe, dangerous } = sortMenuItems(items);
  const row = (item: MenuItem) => (
    <button
      key={item.label}
      type="button"
      role="menuitem"
      data-row=""
      tabIndex={-1}
      disabled={item.disabled}
      title={item.title}
      onClick={() => onChoose(item)}
      className={classNames(
        "focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2.5 text-left transition-colors",
        "hover:bg-surface-2 focus:bg-surface-2 disabled:pointer-events-none disabled:opacity-50",
        item.danger && "text-blocked",
      )}
    >
      {item.icon && <span className="inline-flex shrink-0 text-muted">{item.icon}</span>}
      <span className="min-w-0 flex-1 truncate">{item.label}</span>
      {item.badge}
    </button>
  );
  return (
    <div ref={list}>
      {safe.map(row)}
      {safe.length > 0 && dangerous.length > 0 && <hr className="my-1 border-hairline" />}
      {dangerous.map(row)}
    </div>
  );
}
