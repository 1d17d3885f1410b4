import { readOwnStored, readStored, writeOwnStored, writeStored } from "../../shell/stored.js";

const OPEN_KEY = "voxbury:focusRailOpen";
const ORDER_KEY = "voxbury:focusRailOrder";
const WIDTH_KEY = "voxbury:focusRailWidth";
/** Stored by an older version, which only had the panel for saved prompts. "0" means that it was open. */
const OLD_COLLAPSED_KEY = "voxbury:focusInjectoryCollapsed";

export const MIN_RAIL_PX = 320;
export const MAX_RAIL_PX = 900;
const DEFAULT_RAIL_PX = 432;
const MAX_SHARE = 0.6;

export function clampRailWidth(width: number, windowWidth: number): number {
  return Math.round(Math.max(MIN_RAIL_PX, Math.min(width, MAX_RAIL_PX, MAX_SHARE * windowWidth)));
}

export function readRailWidth(windowWidth: number): number {
  const width = Number.parseFloat(readStored(WIDTH_KEY) ?? "");
  return clampRailWidth(Number.isFinite(width) ? width : DEFAULT_RAIL_PX, windowWidth);
}

export function writeRailWidth(width: number): void {
  writeStored(WIDTH_KEY, String(width));
}

/** Returns the key of the open panel. Empty while the rail is collapsed. */
export function readOpenPanel(): string {
  return readOwnStored(OPEN_KEY) ?? (readStored(OLD_COLLAPSED_KEY) === "0" ? "injectory" : "");
}

export function writeOpenPanel(key: string): void {
  writeOwnStored(OPEN_KEY, key);
}

export function readRailOrder(): string[] {
  try {
    const stored: unknown = JSON.parse(readStored(ORDER_KEY) ?? "");
    return Array.isArray(stored) ? stored.filter((key) => typeof key === "string") : [];
  } catch {
    return [];
  }
}

export function writeRailOrder(order: readonly string[]): void {
  writeStored(ORDER_KEY, JSON.stringify(order));
}

/** Returns the panels in the user's order. New panels come last. */
export function railOrder(given: readonly string[], stored: readonly string[]): string[] {
  const known = stored.filter((key) => given.includes(key));
  return [...new Set([...known, ...given])];
}
