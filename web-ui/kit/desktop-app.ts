/** Whether the page runs in the program's own window. The window says so in the browser's name. */
export function isDesktopApp({ userAgent } = globalThis.navigator): boolean {
  return userAgent.includes(" Electron/");
}
