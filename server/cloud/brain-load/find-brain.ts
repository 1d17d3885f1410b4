import type { ClientBrain } from "../../../common/records/brain-load.js";
import type { BrainLoadClient } from "./brain-load-client.js";

/** An earlier try may have made the brain, and then failed to put the projects into it, or to hear that they are. */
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
