import type { Folder } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ServerContext } from "../context.js";
import { asBadRequest } from "./as-bad-request.js";

type Context = Pick<ServerContext, "registry" | "folderStore">;

const OK = { ok: true } as const;

export function createFolder(
  { folderStore }: Context,
  { name, parentId = null }: { name: string; parentId?: string | null },
): Promise<Folder> {
  return asBadRequest("Failed to create folder", () => folderStore.create(name, parentId));
}

export function renameFolder(
  { folderStore }: Context,
  { id, name }: { id: string; name: string },
): Promise<Folder> {
  return asBadRequest("Failed to rename folder", () => folderStore.rename(id, name));
}

export function moveFolder(
  { folderStore }: Context,
  { id, newParentId, position }: { id: string; newParentId: string | null; position?: number },
): Promise<Folder> {
  return asBadRequest("Failed to move folder", () => folderStore.setParent(id, newParentId, position));
}

/** Deletes a folder. Its contents move to the folder around it. */
export async function deleteFolder({ registry, folderStore }: Context, { id }: { id: string }) {
  const { reparentedTo } = await folderStore.remove(id);
  await registry.reparentByFolder(id, reparentedTo);
  return { ...OK, reparentedTo };
}

export async function setProjectFolder(
  { registry, folderStore }: Context,
  { slug, folderId, position }: { slug: string; folderId: string | null; position?: number },
) {
  if (folderId !== null && !(await folderStore.get(folderId))) {
    throw new RpcError("NOT_FOUND", `Folder "${folderId}" not found`);
  }
  await asBadRequest("Failed to move project", () => registry.setParentFolder(slug, folderId, position));
  return OK;
}

export async function reorderProjects(
  { registry }: Context,
  { parentFolderId, projectIds }: { parentFolderId: string | null; projectIds: string[] },
) {
  await registry.reorderProjects(parentFolderId, projectIds);
  return OK;
}

export async function reorderFolders(
  { folderStore }: Context,
  { parentId, folderIds }: { parentId: string | null; folderIds: string[] },
) {
  await folderStore.reorder(parentId, folderIds);
  return OK;
}
