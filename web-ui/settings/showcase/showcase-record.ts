/*
 * Completes, saves and reads the showcase settings. Reading and saving both go through showcaseOf,
 * so a saved record has its defaults filled in as well.
 */
import type { AppConfig } from "../../../common/records/config.js";
import { changeConfig } from "../../shell/save-config.js";

export type ShowcaseRecord = NonNullable<AppConfig["showcase"]>;

const DEFAULTS: ShowcaseRecord = {
  enabled: false,
  pagesProject: "designs",
  title: "Preview Showcase",
  crossMachineSync: false,
};

export function showcaseOf(stored: Partial<ShowcaseRecord> | undefined): ShowcaseRecord {
  // Stored fields win over the defaults, and fields that DEFAULTS lacks, such as publicUrl, are
  // kept.
  const record = { ...DEFAULTS, ...stored };
  return {
    ...record,
    pagesProject: record.pagesProject.trim() || DEFAULTS.pagesProject,
    title: record.title.trim() || DEFAULTS.title,
  };
}

export function saveShowcase(change: Partial<ShowcaseRecord>): Promise<void> {
  // Merges the change into the record that changeConfig passes in, so saving one field keeps the
  // others.
  return changeConfig("showcase", (stored) => showcaseOf({ ...stored, ...change }));
}

/** Returns the public address of the gallery. Null if the organization has none. */
export function showcaseAddress({ publicUrl }: ShowcaseRecord, designsUrl?: string): string | null {
  return publicUrl?.trim() || designsUrl?.trim() || null;
}
