/*
 * Turns the registry's flat list of capabilities into groups of skills, with defaults for what a
 * capability leaves out.
 */
import type { Capability } from "./registry/capability.js";

export interface CatalogSkill {
  id: string;
  label: string;
  description: string;
  sampleSummary: string;
  hasSkill: boolean;
  inputs: NonNullable<Capability["inputs"]>;
  result: NonNullable<Capability["result"]> | null;
}

export interface CatalogGroup {
  id: string;
  label: string;
  skills: CatalogSkill[];
}

/** Returns the skills that users can choose from, in groups and in the order of the registry. */
export function groupCatalog(capabilities: readonly Capability[]): CatalogGroup[] {
  const groups = new Map<string, CatalogGroup>();
  // `toSorted` leaves the caller's array alone and keeps the order of equal entries. A missing
  // `sortOrder` counts as 0.
  for (const chip of capabilities.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0))) {
    // Only an explicit false hides a chip; a missing value doesn't.
    if (chip.enabled === false) continue;
    const id = chip.groupId || "other";
    const group = groups.get(id) ?? { id, label: id, skills: [] };
    groups.set(id, group);
    group.skills.push({
      id: chip.id,
      label: chip.label,
      description: chip.description ?? "",
      sampleSummary: chip.sampleSummary ?? "",
      hasSkill: chip.hasSkill === true,
      inputs: chip.inputs ?? [],
      result: chip.result ?? null,
    });
  }
  // A Map keeps insertion order, so a group stands where its first enabled chip was.
  return [...groups.values()];
}
