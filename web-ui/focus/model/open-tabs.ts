import { isObject } from "../../../common/json.js";
import { readStoredJson, writeStored } from "../../shell/stored.js";
import { isUnder } from "./tab-keys.js";

export interface OpenTabs {
  /** The keys of the tabs, from left to right. */
  open: readonly string[];
  active: string | null;
}

export const NO_TABS: OpenTabs = { open: [], active: null };

export function openTab({ open }: OpenTabs, key: string): OpenTabs {
  return { open: open.includes(key) ? open : [...open, key], active: key };
}

/** Closes a tab. If it was active, the next tab becomes active, or else the previous one. */
export function closeTab(tabs: OpenTabs, key: string): OpenTabs {
  const at = tabs.open.indexOf(key);
  if (at === -1) return tabs;
  const open = tabs.open.toSpliced(at, 1);
  return { open, active: tabs.active === key ? (open[at] ?? open[at - 1] ?? null) : tabs.active };
}

export function closeTabs(tabs: OpenTabs, keys: readonly string[], activate: string | null = null): OpenTabs {
  const left = keys.reduce(closeTab, tabs);
  return activate !== null && left.open.includes(activate) ? { ...left, active: activate } : left;
}

/** Updates the tabs after a file or folder was renamed. */
export function renameTabs({ open, active }: OpenTabs, from: string, to: string): OpenTabs {
  const renamed = (key: string) => (isUnder(key, from) ? to + key.slice(from.length) : key);
  return { open: [...new Set(open.map(renamed))], active: active === null ? null : renamed(active) };
}

const keyOf = (sessionId: string) => `voxbury:focusTabs:${sessionId}`;

/** Ignores tabs that were stored for another folder, because they belong to other files. */
export function readTabs(sessionId: string, dir: string): OpenTabs {
  const stored = readStoredJson(keyOf(sessionId));
  if (!isObject(stored) || stored.dir !== dir || !Array.isArray(stored.open)) return NO_TABS;
  const open = stored.open.filter((key) => typeof key === "string");
  if (open.length < stored.open.length) return NO_TABS;
  return { open, active: open.find((key) => key === stored.active) ?? open[0] ?? null };
}

export function writeTabs(sessionId: string, dir: string, tabs: OpenTabs): void {
  writeStored(keyOf(sessionId), JSON.stringify({ dir, ...tabs }));
}
