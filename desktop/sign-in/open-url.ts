import { openLinkCommand, startLinkProgram } from "../../server/api/machine/config/open-link.js";

/** `xdg-open` tells within some 25 ms that it found no browser. */
const FAILS_WITHIN_MS = 1_000;

/** Opens an address in the user's own browser, and fails where none opens: a sign-in would wait there for minutes. */
export async function openInBrowser(url: string): Promise<void> {
  const command = openLinkCommand(url, "system", process.platform);
  if (!command || !(await startLinkProgram(command, FAILS_WITHIN_MS))) {
    throw new Error("No browser could be opened.");
  }
}
