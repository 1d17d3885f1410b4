import { SavedTexts } from "../../kit/forms/saved-texts.js";
import { type RpcInputs, rpc } from "../../kit/rpc.js";
import type { ProjectRecord } from "./groups.js";

export type ProjectChange = Omit<RpcInputs["project"]["updateMeta"], "slug">;

/** Of the longer fields, by project and field. */
export const projectTexts = new SavedTexts("project-settings");

/** Stores some fields of the project; null removes one. It resolves when the page has the new values. */
export function useProjectChange({ id }: ProjectRecord): (change: ProjectChange) => Promise<unknown> {
  const cache = rpc.useUtils();
  const { mutateAsync } = rpc.project.updateMeta.useMutation({
    // Some screens ask for a project by its id and others by its slug.
    onSuccess: () => Promise.all([cache.project.list.invalidate(), cache.project.get.invalidate()]),
  });
  return (change) => mutateAsync({ ...change, slug: id });
}
