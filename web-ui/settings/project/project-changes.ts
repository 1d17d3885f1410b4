import { rpc } from "../../kit/rpc.js";
import type { ProjectChange } from "../../shell/saved-settings.js";
import type { ProjectRecord } from "./groups.js";

/** Stores some fields of the project; null removes one. It resolves when the page has the new values. */
export function useProjectChange({ id }: ProjectRecord): (change: ProjectChange) => Promise<unknown> {
  const cache = rpc.useUtils();
  const { mutateAsync } = rpc.project.updateMeta.useMutation({
    // Some screens ask for a project by its id and others by its slug. Where its time goes follows from its settings.
    onSuccess: () =>
      Promise.all([
        cache.project.list.invalidate(),
        cache.project.get.invalidate(),
        cache.time.cardDestinations.invalidate(),
      ]),
  });
  return (change) => mutateAsync({ ...change, slug: id });
}
