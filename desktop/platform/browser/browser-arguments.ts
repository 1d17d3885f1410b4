export interface BrowserStart {
  /** The browser's own folder. It is running when another one has the same. */
  profileDir: string;
  address: string;
  width: number;
  height: number;
  /** Ports that our server may get, since browsers refuse some of them by themselves. */
  ports: readonly number[];
  isRoot: boolean;
}

/** One window without an address bar, and nothing that the browser would do on its own account. */
export function browserArguments(start: BrowserStart): string[] {
  return [
    `--app=${start.address}`,
    `--user-data-dir=${start.profileDir}`,
    `--window-size=${start.width},${start.height}`,
    // Else the system shows our windows among those of the user's own browser.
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
    // The sandbox can't start for root; the second word hides the bar that warns of that.
    ...(start.isRoot ? ["--no-sandbox", "--test-type"] : []),
  ];
}

/** An empty page in the colours of the system, known by its word. */
export function emptyPage(word: string): string {
  return `data:text/html,<title>Plenara</title><meta name=color-scheme content='light dark'><!--${word}-->`;
}
