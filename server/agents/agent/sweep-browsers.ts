import { errorMessage, log, logWarning } from "../../lib/log.js";
import type { TerminalManager } from "../terminal/terminal-manager.js";
import { killOrphanedChromeProcesses } from "./browser-reset.js";

/** The time that browsers get to notice that their agent is gone, and to close by themselves. */
const SWEEP_DELAY_MS = 1_500;

/**
 * Closes all browsers whose agents are gone, a moment after a card's agent was stopped. `end` is for the log: the card
 * was completed or moved to the trash.
 */
export function sweepBrowsersSoon(
  terminals: Pick<TerminalManager, "listLivePids">,
  cardId: string,
  end: "approve" | "trash",
): void {
  setTimeout(() => void sweepBrowsers(terminals, cardId, end), SWEEP_DELAY_MS).unref();
}

async function sweepBrowsers(
  terminals: Pick<TerminalManager, "listLivePids">,
  cardId: string,
  end: string,
): Promise<void> {
  try {
    const count = await killOrphanedChromeProcesses(terminals.listLivePids());
    if (count > 0)
      log("chrome-cleanup", `closed ${count} orphan Chrome process(es) after ${end} of ${cardId}`);
  } catch (error) {
    logWarning("chrome-cleanup", `orphan sweep failed for ${cardId}: ${errorMessage(error)}`);
  }
}
