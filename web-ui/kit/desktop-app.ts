/** Whether the page runs in the desktop application's window, which has its own user agent. */
export function isDesktopApp(): boolean {
  // This is also called outside of a browser, where `navigator` may not exist.
  return typeof navigator !== "undefined" && navigator.userAgent.includes(" Electron/");
}
