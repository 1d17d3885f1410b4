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
    // Some screens request a project by its id and others by its slug, so all must be read again. The settings also
    // decide where its time is logged.
    onSuccess: () =>
      Promise.all([
        cache.project.list.invalidate(),
        cache.project.get.invalidate(),
        cache.time.cardDestinations.invalidate(),
      ]),
  });
  return (change) => mutateAsync({ ...change, slug: id });
}
