import { openLinkCommand, startLinkProgram } from "../../server/api/machine/config/open-link.js";

/** How long to wait for an error. If `xdg-open` finds no browser, it reports that within about 25 ms. */
const FAILS_WITHIN_MS = 1_000;

/**
 * Opens an address in the user's own browser. Throws if none opens, because a sign-in would otherwise wait for minutes.
 */
export async function openInBrowser(url: string): Promise<void> {
  const command = openLinkCommand(url, "system", process.platform);
  if (!command || !(await startLinkProgram(command, FAILS_WITHIN_MS))) {
    throw new Error("No browser could be opened.");
  }
}
