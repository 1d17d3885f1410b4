import { rpc } from "../../kit/rpc.js";
import type { ProjectChange } from "../../shell/saved-settings.js";
import type { ProjectRecord } from "./groups.js";

/**
 * Returns a function that saves some of the project's fields. Null removes a field. It resolves when the page has the
 * new values.
 */
export function useProjectChange({ id }: ProjectRecord): (change: ProjectChange) => Promise<unknown> {
  const cache = rpc.useUtils();
  const { mutateAsync } = rpc.project.updateMeta.useMutation({
    // Reload all projects, because some screens request a project by its id and others by its slug. Also reload where
    // time is logged, because that depends on these settings.
    onSuccess: () =>
      Promise.all([
        cache.project.list.invalidate(),
        cache.project.get.invalidate(),
        cache.time.cardDestinations.invalidate(),
      ]),
  });
  return (change) => mutateAsync({ ...change, slug: id });
}
