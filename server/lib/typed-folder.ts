import { homedir } from "node:os";
import { isAbsolute, resolve } from "node:path";
import { RpcError } from "./rpc-error.js";

/** Replaces "~" at the start of a typed path with the user's home folder. */
export function withHome(path: string): string {
  return path.replace(/^~(?=$|[/\\])/, () => homedir());
}

/**
 * Returns the full path of a folder that a user has typed. An empty text stays empty. Throws if the path is relative,
 * because it would start at the server's own folder.
 */
export function typedFolder(text: string): string {
  const typed = text.trim();
  if (typed === "") return "";
  const path = withHome(typed);
  if (!isAbsolute(path)) {
    throw new RpcError("BAD_REQUEST", `"${typed}" is not a full path. Begin with "/" or "~/".`);
  }
  return resolve(path);
}
