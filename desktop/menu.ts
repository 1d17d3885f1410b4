/*
 * Builds the application's menus as plain data and hands them to the platform. The sign-out item
 * exists only if there is a callback for it. On macOS the first menu bears the application's name
 * and holds the quit item, elsewhere "File" does.
 */
import type { AppMenu, MenuItem, Platform } from "./platform/types.js";

interface MenuOptions {
  platform: NodeJS.Platform;
  appName: string;
  /** Null if there is no sign-in to end. */
  onSignOut: (() => void) | null;
}

const SEPARATOR: MenuItem = { type: "separator" };
const STANDARD: AppMenu[] = [{ role: "editMenu" }, { role: "viewMenu" }, { role: "windowMenu" }];

export function buildAppMenu({ platform, appName, onSignOut }: MenuOptions): AppMenu[] {
  // The separator belongs to the item, so that both disappear together and no line is left above
  // "Quit".
  const signOut: MenuItem[] = onSignOut
    ? [{ type: "item", label: "Sign out of Quellan…", click: onSignOut }, SEPARATOR]
    : [];
  const quit: MenuItem = { type: "role", role: "quit" };
  if (platform !== "darwin") return [{ label: "File", items: [...signOut, quit] }, ...STANDARD];
  const items: MenuItem[] = [
    { type: "role", role: "about" },
    SEPARATOR,
    ...signOut,
    { type: "role", role: "services" },
    SEPARATOR,
    { type: "role", role: "hide" },
    { type: "role", role: "hideOthers" },
    { type: "role", role: "unhide" },
    SEPARATOR,
    quit,
  ];
  return [{ label: appName, items }, { role: "fileMenu" }, ...STANDARD];
}

export function installAppMenu(platform: Platform, onSignOut: (() => void) | null): void {
  platform.setMenu(buildAppMenu({ platform: process.platform, appName: "Plenara", onSignOut }));
}
