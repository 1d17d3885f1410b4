import { classNames } from "./class-names.js";
import type { MenuItem } from "./dropdown-menu.js";

export const menuRowClasses =
  "focus-inset flex min-h-8 w-full items-center gap-2 rounded-control px-2.5 text-left transition-colors " +
  "hover:bg-surface-2 focus:bg-surface-2 disabled:pointer-events-none disabled:opacity-50";

interface MenuItemRowProps {
  item: MenuItem;
  onChoose: (item: MenuItem) => void;
}

export function MenuItemRow({ item, onChoose }: MenuItemRowProps) {
  return (
    <button
      type="button"
      role="menuitem"
      data-row=""
      tabIndex={-1}
      disabled={item.disabled}
      title={item.title}
      aria-current={item.isCurrent ? "page" : undefined}
      onClick={() => onChoose(item)}
      className={classNames(menuRowClasses, item.danger && "text-blocked", item.isCurrent && "font-bold")}
    >
      {item.icon && <span className="inline-flex shrink-0 text-muted">{item.icon}</span>}
      <span className="min-w-0 flex-1 truncate">{item.label}</span>
      {item.badge}
    </button>
  );
}
