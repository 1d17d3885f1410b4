import type { ClientBrain } from "../../../common/records/brain-load.js";
import type { BrainLoadClient } from "./brain-load-client.js";

/**
 * Returns the slug of the client's brain. Reuses a brain of the same name, unless it has other projects, because an
 * earlier attempt may have created it and then failed to link its projects.
 */
export async function findOrCreateBrain(
  client: Pick<BrainLoadClient, "createBrain">,
  { name, projects }: Pick<ClientBrain, "name" | "projects">,
  brains: readonly ClientBrain[],
): Promise<string> {
  const left = brains.find(
    (brain) => brain.name === name && brain.projects.every((project) => projects.includes(project)),
  );
  return left?.slug ?? client.createBrain(name);
}
