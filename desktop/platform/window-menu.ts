import type { BrowserWindow } from "./browser/window.js";
import { menuOverlay, menuSections } from "./menu-page.js";
import type { AppMenu, MenuRole } from "./types.js";

/** The menu over the page, since the browser has no menu bar for us. */
export function createWindowMenu({ quit }: { quit(): void }) {
  async function showMenu(menus: readonly AppMenu[], window: BrowserWindow): Promise<void> {
    const sections = menuSections(menus);
    const chosen = await window.show(menuOverlay(sections));
    const entry = sections.flatMap(({ entries }) => entries.filter((entry) => entry !== null))[chosen ?? -1];
    if (!entry) return;
    if ("click" in entry.run) entry.run.click();
    else await play(entry.run.role, window);
  }

  async function play(role: MenuRole, window: BrowserWindow): Promise<void> {
    const tab = window.tab();
    switch (role) {
      case "quit":
        return quit();
      case "close":
        return void window.close();
      case "reload":
        return void tab.send("Page.reload");
      case "minimize":
        return window.minimize();
      default:
        // What the user marked is still marked.
        await tab.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [role] });
    }
  }

  return {
    show(menus: readonly AppMenu[], window: BrowserWindow): void {
      // The window, or its page, may go meanwhile.
      showMenu(menus, window).catch(() => undefined);
    },
  };
}
