import { confirmDialog } from "../../kit/dialog-queue.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { leaveProject } from "../../shell/window-events.js";

/** For the list of all projects: asks, then takes one off this machine. Its repository stays. */
export function useProjectRemoval(): (id: string, name: string) => Promise<void> {
  const cache = rpc.useUtils();
  const removal = useAction(rpc.project.remove, {
    onDone: (_, { slug }) => {
      leaveProject(slug);
      return cache.project.list.invalidate();
    },
  });
  return async (id, name) => {
    const isMeant = await confirmDialog(
      `Remove "${name}" from Plenara? This doesn't delete the repo.\n\nThis unregisters the project and deletes its plenara state (board, sessions, history).`,
      { danger: true },
    );
    if (isMeant) removal.run({ slug: id });
  };
}
