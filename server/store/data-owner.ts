import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { userInfo } from "node:os";
import { resolve } from "node:path";
import { getDataDir } from "./paths.js";

/**
 * Returns a hash of a server's account and data directory, which reveals neither. Programs use it to check whether a
 * server is their own, because all accounts of a machine share its ports, and use the same one by default.
 */
export async function dataOwner(): Promise<string> {
  const folder = await realpath(getDataDir()).catch(() => resolve(getDataDir()));
  const account = process.geteuid?.() ?? userInfo().username;
  return createHash("sha256")
    .update(JSON.stringify([account, folder]))
    .digest("hex");
}
