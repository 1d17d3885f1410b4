import { DELIVERABLE_BRIEF } from "../../../../common/cowork/proposals.js";
import { ownValue } from "../../../../common/json.js";
import type { Capability } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";

/** What a run needs of a chip, at one version. */
export interface ChipSnapshot {
  id: string;
  version: number;
  label: string;
  description: string | null;
  briefGuidance: string | null;
  /** Null for the default tools. */
  tools: string[] | null;
  dependsOn: { id: string; version: number }[];
}

export const DEFAULT_CHIP_TOOLS: readonly string[] = ["Read", "Write", "Edit", "Glob", "Grep"];

/** Null when neither family of runnable chips has it. */
export async function findChip(
  client: Pick<CapabilityClient, "list">,
  id: string,
): Promise<Capability | null> {
  const families = await Promise.all([client.list("proposals"), client.list("marketing")]);
  return families.flat().find((chip) => chip.id === id) ?? null;
}

export function isChipTurnedOff({ enabled, orgEnabled, userEnabled }: Capability): boolean {
  return [enabled, orgEnabled, userEnabled].includes(false);
}

export function snapshotOf(chip: Capability, version: number): ChipSnapshot {
  const { id, label, description = null, briefGuidance = null, tools = null, dependsOn } = chip;
  return { id, version, label, description, briefGuidance, tools, dependsOn: dependsOn ?? [] };
}

export function chipGuidance({
  id,
  description,
  briefGuidance,
}: Pick<Capability, "id" | "description" | "briefGuidance">): string {
  return briefGuidance || ownValue(DELIVERABLE_BRIEF, id) || description || "";
}
