import { mkdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { logFailure } from "../../lib/log.js";
import { findRepository } from "../../store/trust/git-scan/git-folders.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import { realPathOf } from "../git/refs.js";
import { gitRead } from "../git/run-git.js";
import { notePlaced, placedFiles } from "../memory/placed-files.js";

/** Lists the files that git ignores, without searching ignored folders. */
const IGNORED = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];

/**
 * Copies the `.env` files that git ignores into the dev server's copy of the repository, because most servers don't
 * start without them. Keeps the branch's own files there. Never throws.
 */
export async function copyEnvFiles(repoPath: string, copy: string): Promise<void> {
  try {
    const [{ top }, target] = await Promise.all([
      findRepository(await realPathOf(repoPath)),
      realPathOf(copy),
    ]);
    const { stdout } = await gitRead(top, IGNORED, { check: true });
    const files = stdout
      .split("\0")
      .filter((path) => basename(path).startsWith(".env") && !path.endsWith("/"));
    if (files.length === 0) return;
    const listing = ["--literal-pathspecs", "ls-files", "-z", "--", ...files];
    const ofBranch = (await gitRead(target, listing, { check: true })).stdout.split("\0");
    for (const path of files.filter((path) => !ofBranch.includes(path))) {
      try {
        if (await copyEnvFile(join(top, path), join(target, path))) await notePlaced(target, [path]);
      } catch (error) {
        logFailure("project.run", `${copy} runs without ${path}`, error);
      }
    }
  } catch (error) {
    logFailure("project.run", `${copy} runs without the settings of ${repoPath}`, error);
  }
}

async function copyEnvFile(from: string, to: string): Promise<boolean> {
  // Skip the file if a link in the branch leads its folder somewhere else.
  if ((await realPathOf(dirname(to))) !== dirname(to)) return false;
  const [text, { mode }] = await Promise.all([readRegularFile(from), stat(from)]);
  await mkdir(dirname(to), { recursive: true });
  await replaceFile(to, text, { mode: mode & 0o777, exactMode: true });
  return true;
}

/**
 * Removes the files that `copyEnvFiles` has added, because they contain passwords and only the server needs them. Never
 * throws.
 */
export async function removeEnvFiles(copy: string): Promise<void> {
  try {
    for (const path of (await placedFiles(copy)).keys()) await rm(join(copy, path), { force: true });
  } catch (error) {
    logFailure("project.run", `could not remove the settings from ${copy}`, error);
  }
}
