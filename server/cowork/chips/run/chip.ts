import { PROPOSAL_SKILL } from "../../../../common/cowork/proposals.js";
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

/** Null when neither family of runnable chips has it. */
export async function findChip(
  client: Pick<CapabilityClient, "list">,
  id: string,
): Promise<Capability | null> {
  const [proposals, marketing] = await Promise.all([client.list("proposals"), client.list("marketing")]);
  const document = proposals.find((chip) => chip.id === id);
  if (document) return withSharedSkill(document, proposals);
  return marketing.find((chip) => chip.id === id) ?? null;
}

/** The documents of a proposal are all written with one skill, and their rows hold none of their own. */
function withSharedSkill(chip: Capability, family: readonly Capability[]): Capability {
  const { version } = family.find(({ id }) => id === PROPOSAL_SKILL) ?? {};
  const needsIt = chip.id !== PROPOSAL_SKILL && chip.hasSkill !== true && !chip.dependsOn?.length;
  return needsIt && version ? { ...chip, dependsOn: [{ id: PROPOSAL_SKILL, version }] } : chip;
}

export function isChipTurnedOff({ enabled, orgEnabled, userEnabled }: Capability): boolean {
  return [enabled, orgEnabled, userEnabled].includes(false);
}

export function snapshotOf(chip: Capability, version: number): ChipSnapshot {
  const { id, label, description = null, briefGuidance = null, tools = null, dependsOn } = chip;
  return { id, version, label, description, briefGuidance, tools, dependsOn: dependsOn ?? [] };
}
