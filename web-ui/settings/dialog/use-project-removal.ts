import { useState } from "react";
import { removedState } from "../../../common/project-removal.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { server } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";
import { leaveProject } from "../../shell/window-events.js";
import type { ProjectRecord } from "../project/groups.js";

/**
 * Returns a function that removes a project from this machine after asking the user, and one that says why that failed.
 * The repository stays.
 */
export function useProjectRemoval() {
  /** The id of the project that the user last tried to remove. */
  const [asked, setAsked] = useState<string | null>(null);
  const removal = useSavedChoice(async (id: string) => {
    await server.project.remove.mutate({ slug: id });
    leaveProject(id);
    await pageCache.project.list.invalidate();
  });
  return {
    refusalOf: (id: string) => (id === asked ? removal.error : null),
    async remove({ id, name, cloudSynced }: ProjectRecord): Promise<void> {
      const isMeant = await confirmDialog(
        `Remove "${name}" from Plenara? This doesn't delete the repo.\n\nThis unregisters the project and ${removedState(cloudSynced === true)}`,
        { title: "Remove project", confirmLabel: "Remove", danger: true },
      );
      if (!isMeant) return;
      setAsked(id);
      removal.choose(id);
    },
  };
}
