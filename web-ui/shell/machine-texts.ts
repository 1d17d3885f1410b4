/** Judged by what the browser tells: the page may be open on another machine than the server's. */
export function isMacPlatform({ platform, userAgent } = globalThis.navigator): boolean {
  return /^(Mac|iPhone|iPad|iPod)/.test(platform) || userAgent.includes("Macintosh");
}

/** The key that goes with others in what the page does, as this machine's keyboard names it. */
export function commandKey(isMac = isMacPlatform()): string {
  return isMac ? "⌘" : "Ctrl";
}

export function tokenStorageNote(isMac = isMacPlatform()): string {
  return isMac ? "Stored securely on this machine" : "A token is saved on this machine";
}

export const keychainReadError =
  "Plenara couldn't read its saved credentials from the macOS Keychain. Unlock the Keychain and restart the app.";
