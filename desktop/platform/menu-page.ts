/*
 * Turns the application's menus into sections of entries, and those sections into the HTML of an
 * overlay. An entry carries what it runs, but the HTML doesn't: the caller gets back the index of
 * the pressed button and looks it up among the entries that aren't separators. Buttons must
 * therefore be drawn in the order of the entries, one for each.
 */
import { escapeHtml } from "../../common/escape-html.js";
import type { Overlay } from "./browser/overlay.js";
import { OVERLAY_STYLE, OWN_LOOK } from "./own-page.js";
import type { AppMenu, MenuItem, MenuRole } from "./types.js";

/** The roles that our windows support, with their labels. Roles that only a system's own menu bar has are left out. */
const LABELS: Partial<Record<MenuRole, string>> = {
  quit: "Quit",
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  selectAll: "Select All",
  reload: "Reload",
  minimize: "Minimize",
  close: "Close Window",
};

/**
 * Null stands for a separator. Each role here has a label in `LABELS`. A role without one would be
 * dropped and could leave a separator at an end, because these menus don't pass through
 * `withoutLooseEnds`.
 */
const STANDARD = new Map<string, { label: string; roles: readonly (MenuRole | null)[] }>([
  ["fileMenu", { label: "File", roles: ["close"] }],
  ["editMenu", { label: "Edit", roles: ["undo", "redo", null, "cut", "copy", "paste", "selectAll"] }],
  ["viewMenu", { label: "View", roles: ["reload"] }],
  ["windowMenu", { label: "Window", roles: ["minimize", "close"] }],
]);

/** The keys that the menu shows. The browser itself handles them. */
const KEYS: Partial<Record<MenuRole, string>> = {
  undo: "Ctrl+Z",
  redo: "Ctrl+Shift+Z",
  cut: "Ctrl+X",
  copy: "Ctrl+C",
  paste: "Ctrl+V",
  selectAll: "Ctrl+A",
  reload: "Ctrl+R",
  close: "Ctrl+W",
};

export interface MenuEntry {
  label: string;
  keys?: string;
  run: { role: MenuRole } | { click(): void };
}

interface MenuSection {
  label: string;
  /** Null for a separator. */
  entries: (MenuEntry | null)[];
}

/**
 * Returns what the menu shows. Leaves out what this platform can't do, and separators that no longer separate anything.
 */
export function menuSections(menus: readonly AppMenu[]): MenuSection[] {
  return menus.map((menu) => {
    if ("label" in menu) return { label: menu.label, entries: withoutLooseEnds(menu.items.map(entryOf)) };
    const { label, roles } = STANDARD.get(menu.role) ?? { label: "", roles: [] };
    const items = roles.map((role): MenuItem => (role ? { type: "role", role } : { type: "separator" }));
    return { label, entries: items.map(entryOf).filter((entry) => entry !== undefined) };
  });
}

/**
 * Null is a separator, while undefined is a role without a label, such as "about", which the
 * callers filter out.
 */
function entryOf(item: MenuItem): MenuEntry | null | undefined {
  if (item.type === "separator") return null;
  // The item itself becomes `run`, so `click` is later called as a method of that item.
  if (item.type === "item") return { label: item.label, run: item };
  const label = LABELS[item.role];
  return label ? { label, keys: keysOf(item.role), run: { role: item.role } } : undefined;
}

/**
 * On macOS, "Ctrl+Shift+Z" becomes "⌘⇧Z". Undefined for roles without keys, such as "quit".
 */
function keysOf(role: MenuRole, platform = process.platform): string | undefined {
  const keys = KEYS[role];
  return platform === "darwin" ? keys?.replace("Ctrl+", "⌘").replace("Shift+", "⇧") : keys;
}

/**
 * Keeps a separator only if an entry comes somewhere after it and directly before it. With A and B
 * as entries, [null, A, null, undefined, null, B, null] becomes [A, null, B]. The undefined ones
 * must go first, otherwise the two separators in the middle wouldn't count as neighbours and both
 * would stay.
 */
function withoutLooseEnds(entries: (MenuEntry | null | undefined)[]): (MenuEntry | null)[] {
  const known = entries.filter((entry) => entry !== undefined);
  return known.filter((entry, index) => {
    const after = known.slice(index + 1).some(Boolean);
    return entry !== null || (index > 0 && after && known[index - 1] !== null);
  });
}

/**
 * The menu's rules come last, because they override rules for `button` in `OWN_LOOK` that are
 * equally specific. For the same reason a focused button keeps its accent colour under the
 * pointer.
 */
const STYLE = `${OWN_LOOK}${OVERLAY_STYLE}
main { left: 1rem; top: 3.5rem; min-width: 16rem; padding: 0.375rem; user-select: none; }
h2 { font-size: 0.75rem; color: var(--quiet); margin: 0.5rem 0.625rem 0.125rem; }
button { display: flex; justify-content: space-between; gap: 2rem; width: 100%; text-align: left; border: 0; background: none; padding: 0.1875rem 0.625rem; }
button:focus { background: var(--accent); color: var(--on-accent); outline: none; }
kbd { font: inherit; opacity: 0.65; }
hr { border: 0; border-top: 1px solid var(--line); margin: 0.375rem 0.625rem; }
`;

export function menuOverlay(sections: readonly MenuSection[]): Overlay {
  const rows = sections.map(({ label, entries }) => {
    // A separator is no button, so it doesn't shift the index of the buttons after it.
    const items = entries.map((entry) => (entry ? buttonOf(entry) : '<hr role="separator">'));
    return `<section role="group" aria-label="${escapeHtml(label)}"><h2>${escapeHtml(label)}</h2>${items.join("")}</section>`;
  });
  return {
    html: `<main role="menu" aria-label="Plenara">${rows.join("")}</main>`,
    style: STYLE,
    isMenu: true,
  };
}

/**
 * The label may come from the application's own items and is escaped. The keys come only from
 * `KEYS`, so they are inserted as they are.
 */
function buttonOf({ label, keys }: MenuEntry): string {
  const shown = keys ? `<kbd aria-hidden="true">${keys}</kbd>` : "";
  const spoken = keys ? ` aria-keyshortcuts="${keys}"` : "";
  return `<button role="menuitem"${spoken}><span>${escapeHtml(label)}</span>${shown}</button>`;
}
