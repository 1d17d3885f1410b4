import { isMissing } from "../../lib/file-error.js";
import { RpcError } from "../../lib/rpc-error.js";
import { type FileState, type UNCHANGED, updateJsonFile } from "../json-file.js";

export function noSuchProject(slug: string): RpcError {
  return new RpcError("NOT_FOUND", `No project "${slug}" on this machine.`);
}

/**
 * Changes a state file in a project's folder. If the project was removed in the meantime, throws instead of recreating
 * its folder.
 */
export async function updateProjectFile<T extends object>(
  slug: string,
  path: string,
  change: (current: T | null) => T | typeof UNCHANGED | Promise<T | typeof UNCHANGED>,
): Promise<FileState<T>> {
  try {
    return await updateJsonFile<T>(path, change, { createFolder: false });
  } catch (error) {
    throw isMissing(error) ? noSuchProject(slug) : error;
  }
}
