import { readOwnStored, recordOf, writeOwnStored } from "../../shell/stored.js";

/** How the user has arranged the session's page. It is the same for all sessions. */
export interface FocusLayout {
  /** "stacked" puts the console below the editor, "side" puts it next to the editor. */
  orientation: "stacked" | "side";
  /** The editor's share of the space. */
  ratio: number;
  explorerWidth: number;
  explorerCollapsed: boolean;
  /** Whether the agent and a shell are both visible. */
  consoleSplit: boolean;
  /** The agent's share of a split console. */
  consoleRatio: number;
  minimized: "none" | "editor" | "console";
}

const LAYOUT_KEY = "voxbury:focusLayout";
const NARROW_PX = 800;
export const MIN_RATIO = 0.15;
export const MAX_RATIO = 0.85;
export const MIN_EXPLORER_PX = 160;
export const MAX_EXPLORER_PX = 480;

export function clampRatio(ratio: number): number {
  return Math.min(Math.max(ratio, MIN_RATIO), MAX_RATIO);
}

export function clampExplorerWidth(pixels: number): number {
  return Math.min(Math.max(Math.round(pixels), MIN_EXPLORER_PX), MAX_EXPLORER_PX);
}

export function readFocusLayout(): FocusLayout {
  const stored = recordOf(readOwnStored(LAYOUT_KEY));
  const numberOf = (field: keyof FocusLayout, fallback: number, clamp: (value: number) => number) => {
    const value = stored[field];
    return typeof value === "number" ? clamp(value) : fallback;
  };
  const { minimized } = stored;
  return {
    orientation: stored.orientation === "side" ? "side" : "stacked",
    ratio: numberOf("ratio", 0.6, clampRatio),
    explorerWidth: numberOf("explorerWidth", 240, clampExplorerWidth),
    explorerCollapsed: stored.explorerCollapsed === true,
    consoleSplit: stored.consoleSplit === true,
    consoleRatio: numberOf("consoleRatio", 0.5, clampRatio),
    minimized: minimized === "editor" || minimized === "console" ? minimized : "none",
  };
}

/**
 * Returns the layout of a new page. In a narrow window, the explorer starts collapsed because the terminal needs the
 * room. This doesn't change the stored layout.
 */
export function firstFocusLayout(windowWidth: number): FocusLayout {
  const stored = readFocusLayout();
  return windowWidth < NARROW_PX ? { ...stored, explorerCollapsed: true } : stored;
}

/**
 * Calls `change` when the window becomes narrow or wide, with the explorer's state for that width. Returns the function
 * that ends this.
 */
export function onFocusWidth(change: (layout: Pick<FocusLayout, "explorerCollapsed">) => void): () => void {
  const narrow = matchMedia(`(width < ${NARROW_PX}px)`);
  const report = () => {
    const { explorerCollapsed } = firstFocusLayout(window.innerWidth);
    change({ explorerCollapsed });
  };
  narrow.addEventListener("change", report);
  return () => narrow.removeEventListener("change", report);
}

export function writeFocusLayout(layout: FocusLayout): void {
  writeOwnStored(LAYOUT_KEY, JSON.stringify(layout));
}
