import type { ProjectMeta } from "../../../common/records/project.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";

type Binding = Pick<ProjectMeta, "cloudSynced" | "cloudBrain">;
type WorkersUrl = string | null | undefined;

/** Returns a cloud's address as project records contain it. */
export const normalizeWorkersUrl = withoutTrailingSlashes;

/** Checks whether the project's board is in the team cloud at this address. */
export function isBoundToBrain(meta: Binding, workersUrl: WorkersUrl): boolean {
  return meta.cloudSynced === true && !isOfAnotherBrain(meta, workersUrl);
}

/** Returns the message for a project that syncs to another organization. Null if it doesn't. */
export function foreignBrainMessage(
  meta: Pick<ProjectMeta, "name" | "cloudBrain">,
  workersUrl: WorkersUrl,
): string | null {
  if (!isOfAnotherBrain(meta, workersUrl)) return null;
  return `${meta.name} on this machine syncs to another organization's Voxbury (${meta.cloudBrain}). Remove it from this machine first.`;
}

/**
 * Checks whether the project belongs to another cloud. A project without an address was synced before addresses were
 * stored, so it fits any cloud.
 */
function isOfAnotherBrain({ cloudBrain }: Pick<Binding, "cloudBrain">, workersUrl: WorkersUrl): boolean {
  return Boolean(cloudBrain) && (!workersUrl || cloudBrain !== normalizeWorkersUrl(workersUrl));
}
