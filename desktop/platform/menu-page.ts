import { escapeHtml } from "../../common/escape-html.js";
import { ownPageHtml } from "./own-page.js";
import type { AppMenu, MenuItem, MenuRole } from "./types.js";

/** The roles that a window of this platform can play. Those of a system's own menu bar are left out. */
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

const STANDARD = new Map<string, { label: string; roles: readonly (MenuRole | null)[] }>([
  ["fileMenu", { label: "File", roles: ["close"] }],
  ["editMenu", { label: "Edit", roles: ["undo", "redo", null, "cut", "copy", "paste", "selectAll"] }],
  ["viewMenu", { label: "View", roles: ["reload"] }],
  ["windowMenu", { label: "Window", roles: ["minimize", "close"] }],
]);

export interface MenuEntry {
  label: string;
  run: { role: MenuRole } | { click(): void };
}

interface MenuSection {
  label: string;
  /** Null for a separator. */
  entries: (MenuEntry | null)[];
}

/** What is drawn: without what this platform can't do, and without separators that then separate nothing. */
export function menuSections(menus: readonly AppMenu[]): MenuSection[] {
  return menus.map((menu) => {
    if ("label" in menu) return { label: menu.label, entries: withoutLooseEnds(menu.items.map(entryOf)) };
    const { label, roles } = STANDARD.get(menu.role) ?? { label: "", roles: [] };
    const items = roles.map((role): MenuItem => (role ? { type: "role", role } : { type: "separator" }));
    return { label, entries: items.map(entryOf).filter((entry) => entry !== undefined) };
  });
}

function entryOf(item: MenuItem): MenuEntry | null | undefined {
  if (item.type === "separator") return null;
  if (item.type === "item") return { label: item.label, run: item };
  const label = LABELS[item.role];
  return label ? { label, run: { role: item.role } } : undefined;
}

function withoutLooseEnds(entries: (MenuEntry | null | undefined)[]): (MenuEntry | null)[] {
  const known = entries.filter((entry) => entry !== undefined);
  return known.filter((entry, index) => {
    const after = known.slice(index + 1).some(Boolean);
    return entry !== null || (index > 0 && after && known[index - 1] !== null);
  });
}

export const MENU_WIDTH = 300;
const ROW_HEIGHT = 28;
const HEADING_HEIGHT = 24;
/** Some systems take the title bar from the page's room. */
const FRAME_HEIGHT = 50;

export function menuHeight(sections: readonly MenuSection[]): number {
  const rows = sections.map(({ entries }) => HEADING_HEIGHT + entries.length * ROW_HEIGHT);
  return FRAME_HEIGHT + rows.reduce((sum, height) => sum + height, 0);
}

export const entryCall = (index: number) => `choose${index}`;

const STYLE = `
body { padding: 0.375rem; user-select: none; }
h2 { font-size: 0.75rem; color: var(--quiet); margin: 0.5rem 0.625rem 0.125rem; }
button { display: block; width: 100%; text-align: left; border: 0; background: none; padding: 0.1875rem 0.625rem; }
button:focus { background: var(--accent); color: #fff; outline: none; }
hr { border: 0; border-top: 1px solid var(--line); margin: 0.375rem 0.625rem; }
@media (prefers-color-scheme: dark) { button:focus { color: #10131f; } }
`;

export function menuHtml(sections: readonly MenuSection[]): string {
  let index = 0;
  const rows = sections.map(({ label, entries }) => {
    const items = entries.map((entry) =>
      entry
        ? `<button role="menuitem" data-call="${entryCall(index++)}">${escapeHtml(entry.label)}</button>`
        : '<hr role="separator">',
    );
    return `<section role="group" aria-label="${escapeHtml(label)}"><h2>${escapeHtml(label)}</h2>${items.join("")}</section>`;
  });
  return ownPageHtml({
    title: "Plenara Menu",
    style: STYLE,
    body: `<main role="menu" aria-label="Plenara">${rows.join("\n")}</main>`,
    script: `
const items = [...document.querySelectorAll("button")];
const focus = (at) => items.at(at % items.length)?.focus();
for (const item of items) {
  item.addEventListener("click", () => menu[item.dataset.call]());
  item.addEventListener("pointerenter", () => item.focus());
}
focus(0);
addEventListener("keydown", (event) => {
  const at = items.indexOf(document.activeElement);
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
  if (next !== undefined) { event.preventDefault(); focus(next); }
  if (event.key === "Escape") menu.leave();
  if (event.key.length === 1 && event.key !== " ") {
    const rest = [...items.slice(at + 1), ...items.slice(0, at + 1)];
    rest.find((item) => item.textContent.toLowerCase().startsWith(event.key.toLowerCase()))?.focus();
  }
});
let isAlt = false;
addEventListener("keydown", ({ key }) => { isAlt = key === "Alt"; });
addEventListener("keyup", ({ key }) => { if (key === "Alt" && isAlt) menu.leave(); });
addEventListener("blur", () => menu.leave());`,
  });
}
