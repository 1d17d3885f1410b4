import type { ProjectMeta } from "../../../common/records/project.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";

type Binding = Pick<ProjectMeta, "cloudSynced" | "cloudBrain">;
type WorkersUrl = string | null | undefined;

/** How a project's record names the cloud that it belongs to. */
export const normalizeWorkersUrl = withoutTrailingSlashes;

/** Whether the project's board lies in the team cloud at this address. */
export function isBoundToBrain(meta: Binding, workersUrl: WorkersUrl): boolean {
  return meta.cloudSynced === true && !isOfAnotherBrain(meta, workersUrl);
}

/** What to tell a person whose project syncs to another organization; null when it does not. */
export function foreignBrainMessage(
  meta: Pick<ProjectMeta, "name" | "cloudBrain">,
  workersUrl: WorkersUrl,
): string | null {
  if (!isOfAnotherBrain(meta, workersUrl)) return null;
  return `${meta.name} on this machine syncs to another organization's Voxbury (${meta.cloudBrain}). Remove it from this machine first.`;
}

/** A project without an address of its own was synced before addresses were kept, and belongs to any. */
function isOfAnotherBrain({ cloudBrain }: Pick<Binding, "cloudBrain">, workersUrl: WorkersUrl): boolean {
  return Boolean(cloudBrain) && (!workersUrl || cloudBrain !== normalizeWorkersUrl(workersUrl));
}
