import { createHash, type Hash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { readJsonFile } from "../../../store/json-file.js";
import { getBundledHarnessRepoDir } from "../../../store/paths.js";

export function hasBundledHarness(bundle = getBundledHarnessRepoDir()): boolean {
  return existsSync(join(bundle, "setup.sh"));
}

/** Returns the commit of the harness in this build. Empty if it isn't known. */
export async function bundledHarnessCommit(bundle: string): Promise<string> {
  const { commit } = Object(await readJsonFile(join(bundle, ".harness-commit")));
  return typeof commit === "string" ? commit : "";
}

/** Returns a hash of the harness folder's contents. Empty if the folder can't be read. */
export async function bundledHarnessHash(bundle: string): Promise<string> {
  const hash = createHash("sha256");
  try {
    for (const path of await listFiles(bundle)) {
      hash.update(`${path}\0`);
      await feed(hash, join(bundle, path));
      hash.update("\0");
    }
    return hash.digest("hex");
  } catch {
    return "";
  }
}

export async function hashFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  await feed(hash, path);
  return hash.digest("hex");
}

async function feed(hash: Hash, path: string): Promise<void> {
  for await (const chunk of createReadStream(path)) hash.update(chunk);
}

/**
 * Returns the sorted paths of all regular files in a folder, relative to it and with forward slashes. Leaves out
 * `.git`.
 */
export async function listFiles(
  root: string,
  isSkipped: (path: string) => boolean = () => false,
): Promise<string[]> {
  const files: string[] = [];
  async function walk(folder: string): Promise<void> {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.name === ".git" || isSkipped(path)) continue;
      if (entry.isDirectory()) await walk(path);
      else if (entry.isFile()) files.push(path);
    }
  }
  await walk("");
  return files.sort();
}
