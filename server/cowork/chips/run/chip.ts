import { PROPOSAL_SKILL } from "../../../../common/cowork/proposals.js";
import type { Capability } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";

/** What a run needs to know about one version of a chip. */
export interface ChipSnapshot {
  id: string;
  version: number;
  label: string;
  description: string | null;
  briefGuidance: string | null;
  /** Null means the default tools. */
  tools: string[] | null;
  dependsOn: { id: string; version: number }[];
}

/** Finds a chip for proposals or marketing, even if it is switched off. Null if there is none with this id. */
export async function findChip(
  client: Pick<CapabilityClient, "list">,
  id: string,
): Promise<Capability | null> {
  const [proposals, marketing] = await Promise.all([client.list("proposals"), client.list("marketing")]);
  const document = proposals.find((chip) => chip.id === id);
  if (document) return withSharedSkill(document, proposals);
  return marketing.find((chip) => chip.id === id) ?? null;
}

/** All documents of a proposal are written with the same skill, so add it to a chip that has none of its own. */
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
