import { normalizeAppMode } from "../../app-modes.js";
import { readStored, writeStored } from "../../stored.js";
import { readAddress } from "./address.js";
import type { Navigation } from "./navigation.js";

const MODE_KEY = "voxbury:appMode";
const TERMINAL_KEY = "vintrel:terminalExpanded";

/** Returns where the page starts, according to the browser's storage and the address. */
export function initialNavigation(address: Pick<Location, "search" | "hash"> = location): Navigation {
  const { cardRequest, design } = readAddress(address);
  return {
    mode: design === null ? normalizeAppMode(readStored(MODE_KEY)) : "studio",
    isModeJudged: false,
    project: null,
    card: null,
    subView: "board",
    scopeTab: null,
    gitBranch: null,
    area: "tasks",
    isTerminalOpen: readStored(TERMINAL_KEY) === "1",
    activeTerminal: null,
    isWizardOpen: false,
    settings: null,
    isModeSettingsOpen: false,
    sitesTab: "site",
    design,
    coworkItem: null,
    siteUpdate: null,
    cardRequest,
    search: null,
    newCard: null,
    awaited: null,
  };
}

export function storeNavigation({ mode, isTerminalOpen }: Pick<Navigation, "mode" | "isTerminalOpen">): void {
  writeStored(MODE_KEY, mode);
  writeStored(TERMINAL_KEY, isTerminalOpen ? "1" : "0");
}
