import { access, constants, stat } from "node:fs/promises";

/** Whether a path leads to something that may be used so. A link that leads nowhere is nothing. */
export function isThere(path: string, mode = constants.F_OK): Promise<boolean> {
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
