import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { userInfo } from "node:os";
import { resolve } from "node:path";
import { getDataDir } from "./paths.js";

/**
 * For whom a server works: its account and its data directory, as a sum that tells neither. Every account of a machine
 * reaches every port, and all have the same one configured.
 */
export async function dataOwner(): Promise<string> {
  const folder = await realpath(getDataDir()).catch(() => resolve(getDataDir()));
  const account = process.geteuid?.() ?? userInfo().username;
  return createHash("sha256")
    .update(JSON.stringify([account, folder]))
    .digest("hex");
}
