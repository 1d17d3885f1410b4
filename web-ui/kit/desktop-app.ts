/** Whether the page runs in the program's own window. The window says so in the browser's name. */
export function isDesktopApp(): boolean {
  // Texts are also drawn without a browser.
  return typeof navigator !== "undefined" && navigator.userAgent.includes(" Electron/");
}
