import type { ChipPackage } from "../../../../common/cowork/chip-package.js";
import type { JsonObject } from "../../../../common/json.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { findChip } from "../run/chip.js";

/** The published chip that another chip builds on. */
export interface Dependency {
  id: string;
  version: number;
}

/**
 * Checks whether a package's id is free. Returns "own" if the registry has the chip from this run, even if the response
 * to saving it was lost. Returns a message for the user if the id belongs to another chip.
 */
export async function findChipId(
  client: Pick<CapabilityClient, "list" | "submissions">,
  { id }: Pick<ChipPackage, "id">,
  { submittedChipId, savingChipId }: Readonly<JsonObject>,
): Promise<"free" | "own" | { problem: string }> {
  if (submittedChipId === id) return "own";
  const families = ["marketing", "proposals", "security", "feature"];
  const [submissions, ...lists] = await Promise.all([
    client.submissions(),
    ...families.map((family) => client.list(family)),
  ]);
  const taken = [...lists.flat().map((chip) => chip.id), ...submissions.map((entry) => entry.capabilityId)];
  if (!taken.some((other) => other.toLowerCase() === id.toLowerCase())) return "free";
  const isOwn = submissions.some(({ capabilityId, mine }) => capabilityId === id && mine === true);
  if (savingChipId === id && isOwn) return "own";
  return { problem: `A chip called ${id} already exists. Ask the Agent to pick another id.` };
}

export async function checkChipDependency(
  client: Pick<CapabilityClient, "list">,
  { id, dependsOn }: Pick<ChipPackage, "id" | "dependsOn">,
): Promise<{ ok: true; dep: Dependency | null } | { ok: false; problem: string }> {
  if (dependsOn === null) return { ok: true, dep: null };
  if (dependsOn === id) return { ok: false, problem: "A chip can't depend on itself." };
  const version = (await findChip(client, dependsOn))?.version;
  if (version) return { ok: true, dep: { id: dependsOn, version } };
  const problem = `This chip depends on ${dependsOn}, which isn't available to your organization.`;
  return { ok: false, problem };
}
