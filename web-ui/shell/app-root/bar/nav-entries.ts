import { isFeatureEnabled } from "../../../kit/feature-enabled.js";
import { type AppMode, availableAppModes, type NavPlacement, type PageFeature } from "../../app-modes.js";
import type { NavLayout } from "./nav-layout.js";

/** A button that opens a screen, in the bar or under "More". */
export interface NavEntry {
  key: string;
  label: string;
  title: string;
  placement: NavPlacement;
  /** The mode that the entry switches to. Missing for entries that open something else. */
  mode?: AppMode;
}

export function navEntries(
  features: readonly PageFeature[] | null | undefined,
  canOpenAdmin: boolean,
): NavEntry[] {
  const entries: NavEntry[] = availableAppModes(features).map((row) => ({ ...row, key: row.mode }));
  if (isFeatureEnabled(features, "rail-inbox")) {
    entries.push({ key: "inbox", label: "Inbox", title: "Email inbox", placement: "row" });
  }
  if (isFeatureEnabled(features, "rail-suggestions")) {
    const title = "What the weekly job suggests";
    entries.push({ key: "suggestions", label: "Suggestions", title, placement: "more" });
  }
  if (canOpenAdmin) {
    entries.push({ key: "admin", label: "Admin", title: "Organization administration", placement: "more" });
  }
  return [...entries, { key: "settings", label: "Settings", title: "Settings", placement: "more" }];
}

/**
 * Returns the key of the current screen's entry. Looks for the area first, because areas such as the inbox belong to
 * the mode "dev", but have their own entry.
 */
export function currentEntry(entries: readonly NavEntry[], mode: AppMode, area: string | null): string {
  return entries.find(({ key }) => key === area)?.key ?? mode;
}

export function placementOf({ key, placement }: NavEntry, layout: NavLayout): NavPlacement {
  return Object.hasOwn(layout, key) ? (layout[key] ?? placement) : placement;
}

export function splitNavEntries(
  entries: readonly NavEntry[],
  layout: NavLayout,
): { row: NavEntry[]; more: NavEntry[] } {
  return {
    row: entries.filter((entry) => placementOf(entry, layout) === "row"),
    more: entries.filter((entry) => placementOf(entry, layout) === "more"),
  };
}
