export interface BrowserStart {
  /** The folder with the browser's profile. If a browser is already running with it, that browser opens the window. */
  profileDir: string;
  address: string;
  width: number;
  height: number;
  /** The ports that our server may get, because browsers refuse some ports by default. */
  ports: readonly number[];
  isRoot: boolean;
}

/**
 * Returns the arguments for one window without an address bar, in a browser that doesn't update, sync or ask anything
 * by itself.
 */
export function browserArguments(start: BrowserStart): string[] {
  return [
    `--app=${start.address}`,
    `--user-data-dir=${start.profileDir}`,
    `--window-size=${start.width},${start.height}`,
    // Otherwise the system shows our windows among those of the user's own browser.
    "--class=plenara",
    `--explicitly-allowed-ports=${start.ports.join(",")}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--hide-crash-restore-bubble",
    "--disable-features=Translate",
    "--password-store=basic",
    // Browsers refuse to start their sandbox for root, so start without it. `--test-type` hides the warning about that.
    ...(start.isRoot ? ["--no-sandbox", "--test-type"] : []),
  ];
}

/** Returns the address of an empty page in the system's colors. The page contains `word`, by which we recognize it. */
export function emptyPage(word: string): string {
  return `data:text/html,<title>Plenara</title><meta name=color-scheme content='light dark'><!--${word}-->`;
}
