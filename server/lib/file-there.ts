import { access, constants, lstat, stat } from "node:fs/promises";

/** Whether a name is taken, also by a link that leads nowhere. */
export function entryExists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}

/** Whether a path leads to something. A link that leads nowhere is nothing. It takes a path alone, so that lists can be mapped. */
export const targetExists = (path: string): Promise<boolean> => may(path, constants.F_OK);

export const isExecutable = (path: string): Promise<boolean> => may(path, constants.X_OK);

function may(path: string, mode: number): Promise<boolean> {
  return access(path, mode).then(
    () => true,
    () => false,
  );
}

/** Also through a link. */
export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
