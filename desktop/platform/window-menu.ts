import type { BrowserWindow } from "./browser/window.js";
import { menuOverlay, menuSections } from "./menu-page.js";
import type { AppMenu, MenuRole } from "./types.js";

/** Creates the menu. It is shown on top of the page, because the browser has no menu bar for us. */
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
        // The other roles are editing commands. The user's selection in the page is still there, so they apply to it.
        await tab.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [role] });
    }
  }

  return {
    show(menus: readonly AppMenu[], window: BrowserWindow): void {
      // Ignore errors, because the window or its page may close in the meantime.
      showMenu(menus, window).catch(() => undefined);
    },
  };
}
