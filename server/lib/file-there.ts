import { access, constants, lstat, stat } from "node:fs/promises";

/** Whether anything exists at this path, even if it is a broken symlink. */
export function entryExists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}

/**
 * Whether a path leads to something. False for a broken symlink. Has only one parameter, so that it can be passed to
 * `map`.
 */
export const targetExists = (path: string): Promise<boolean> => may(path, constants.F_OK);

export const isExecutable = (path: string): Promise<boolean> => may(path, constants.X_OK);

function may(path: string, mode: number): Promise<boolean> {
  return access(path, mode).then(
    () => true,
    () => false,
  );
}

/** Whether a path is a folder, or a symlink to one. */
export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
