/** Checks the browser's platform and not the server's, because the page may be open on another machine. */
export function isMacPlatform({ platform, userAgent } = globalThis.navigator): boolean {
  return /^(Mac|iPhone|iPad|iPod)/.test(platform) || userAgent.includes("Macintosh");
}

/** Returns the name of the modifier key for shortcuts on this machine's keyboard. */
export function commandKey(isMac = isMacPlatform()): string {
  return isMac ? "⌘" : "Ctrl";
}

export function tokenStorageNote(isMac = isMacPlatform()): string {
  return isMac ? "Stored securely on this machine" : "A token is saved on this machine";
}

export const keychainReadError =
  "Plenara couldn't read its saved credentials from the macOS Keychain. Unlock the Keychain and restart the app.";
