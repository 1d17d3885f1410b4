import type { BrowserWindow, BrowserWindowOptions } from "./browser/window.js";
import { entryCall, MENU_WIDTH, type MenuEntry, menuHeight, menuHtml, menuSections } from "./menu-page.js";
import { dataUrl } from "./own-page.js";
import type { AppMenu, MenuRole } from "./types.js";

interface WindowMenuOptions {
  open(options: Pick<BrowserWindowOptions, "width" | "height" | "bridge" | "place">): Promise<BrowserWindow>;
  quit(): void;
}

/** Where the page's own bar ends. */
const BELOW_BAR = { left: 16, top: 56 };

/** The menu in a small window of its own, since the browser has no menu bar for us. */
export function createWindowMenu({ open, quit }: WindowMenuOptions) {
  let isShown = false;

  async function showMenu(menus: readonly AppMenu[], window: BrowserWindow): Promise<void> {
    const sections = menuSections(menus);
    const entries = sections.flatMap((section) => section.entries).filter((entry) => entry !== null);
    const { left, top } = await window.bounds();
    let choose: (entry: MenuEntry | null) => void = () => undefined;
    const chosen = new Promise<MenuEntry | null>((resolve) => {
      choose = resolve;
    });
    const calls = Object.fromEntries(
      entries.map((entry, index) => [entryCall(index), async () => choose(entry)]),
    );
    const menu = await open({
      width: MENU_WIDTH,
      height: menuHeight(sections),
      place: { left: left + BELOW_BAR.left, top: top + BELOW_BAR.top },
      bridge: { name: "menu", calls: { ...calls, leave: async () => choose(null) } },
    });
    await menu.load(dataUrl(menuHtml(sections)));
    const entry = await Promise.race([chosen, menu.closed]);
    await menu.close({ isUnasked: true });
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
        return window.setState("minimized");
      default:
        // What the user marked is still marked; the page only has to have the focus again.
        await tab.send("Page.bringToFront");
        await tab.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [role] });
    }
  }

  return {
    async show(menus: readonly AppMenu[], window: BrowserWindow): Promise<void> {
      if (isShown) return;
      isShown = true;
      try {
        await showMenu(menus, window);
      } catch {
        // The window has gone meanwhile.
      } finally {
        isShown = false;
      }
    },
  };
}
