import type { ClientBrain } from "../../../common/records/brain-load.js";
import type { BrainLoadClient } from "./brain-load-client.js";

/** An earlier try may have made the brain, and then failed to put projects into it. */
export async function findOrCreateBrain(
  client: Pick<BrainLoadClient, "createBrain">,
  name: string,
  brains: readonly ClientBrain[],
): Promise<string> {
  const empty = brains.find((brain) => brain.name === name && brain.projects.length === 0);
  return empty?.slug ?? client.createBrain(name);
}
