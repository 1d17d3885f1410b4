import { homedir } from "node:os";
import { isAbsolute, resolve } from "node:path";
import { RpcError } from "./rpc-error.js";

/** A path as people write it: "~" is their home folder. */
export function withHome(path: string): string {
  return path.replace(/^~(?=$|[/\\])/, () => homedir());
}

/**
 * A folder that somebody typed, as it is stored and compared. Nothing typed is nothing, and not the server's own folder,
 * from which a relative path would begin.
 */
export function typedFolder(text: string): string {
  const typed = text.trim();
  if (typed === "") return "";
  const path = withHome(typed);
  if (!isAbsolute(path)) {
    throw new RpcError("BAD_REQUEST", `"${typed}" is not a whole path. Begin with "/" or "~/".`);
  }
  return resolve(path);
}
