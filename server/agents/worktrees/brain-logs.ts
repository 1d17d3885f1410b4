import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { replaceForeignFile } from "../../lib/atomic-write.js";
import { entryExists } from "../../lib/file-there.js";
import { log } from "../../lib/log.js";
import type { BrainServices } from "../context.js";
import { findBase } from "../git/find-base.js";
import { resolvesInside } from "../git/inside.js";
import { gitRead } from "../git/run-git.js";
import { mergeMemoryFile } from "../memory/merge-memory-file.js";
import { BUGLOG_DIR } from "../memory/synced-paths.js";
import { keepSessionBugRows, parseBugLog } from "./bug-rows.js";

/** Reads which rows of a bug log the brain sync has added or removed. */
export type SyncedBugKeys = Pick<BrainServices, "readSyncWrittenBugKeys" | "readSyncRemovedBugKeys">;

const BUG_LOGS = [".claude/buglog.json", ".skerrow/buglog.json"];
const DIFF_NAMES = ["diff", "--name-only", "-z", "--no-ext-diff", "--no-textconv"];

/**
 * Merges changed memory files with their version in HEAD before they are committed, and returns their paths. The brain
 * sync writes them while the agent works, based on what it read at the start, so they would otherwise undo newer
 * commits.
 */
export async function reconcileBrainLogsWithHead(worktree: string): Promise<string[]> {
  const paths = await listNames(worktree, [...DIFF_NAMES, "--", ".skerrow"]);
  const written = await rewrite(worktree, paths, async (path, text) => {
    const head = await textAt(worktree, "HEAD", path);
    return head === null ? null : mergeMemoryFile(path, text, head);
  });
  if (written.length > 0)
    log("worktree", `unioned ${written.join(", ")} with HEAD before the capture commit`);
  return written;
}

/** Removes rows of other sessions from the bug logs that are about to be committed. */
export async function leaveOutForeignBugRows(
  worktree: string,
  baseRef: string | null,
  syncedKeys: SyncedBugKeys,
): Promise<string[]> {
  const paths = await listNames(worktree, [...DIFF_NAMES, "HEAD", "--", ...BUG_LOGS]);
  if (paths.length === 0) return [];
  const baseRefs = (await findBase(worktree, baseRef))?.refs ?? [];
  const written = await rewrite(worktree, paths, async (path, text) => {
    const head = await textAt(worktree, "HEAD", path);
    if (head === null) return null;
    const [bases, syncWritten, syncRemoved] = await Promise.all([
      Promise.all(baseRefs.map((ref) => textAt(worktree, ref, path))),
      syncedKeys.readSyncWrittenBugKeys(worktree, path),
      syncedKeys.readSyncRemovedBugKeys(worktree, path),
    ]);
    const rows = bases.flatMap((base) => parseBugLog(base ?? "")?.bugs ?? []);
    const baseRows = new Set(rows.map((row) => JSON.stringify(row)));
    return keepSessionBugRows(head, text, { baseRows, syncWritten, syncRemoved });
  });
  if (written.length > 0) {
    log("worktree", `left bug log rows the session did not write out of ${written.join(", ")}`);
  }
  return written;
}

/**
 * Returns the new files of a bug log that has one file per row. They belong to the card's work, like the rows that it
 * changed. Empty if git doesn't track any row yet.
 */
export async function newBugRows(worktree: string): Promise<string[]> {
  if (!(await entryExists(join(worktree, BUGLOG_DIR)))) return [];
  const [known, rows] = await Promise.all([
    listNames(worktree, ["ls-files", "-z", "--", BUGLOG_DIR]),
    listNames(worktree, ["ls-files", "--others", "--exclude-standard", "-z", "--", BUGLOG_DIR]),
  ]);
  return known.length > 0 ? rows : [];
}

async function listNames(worktree: string, args: string[]): Promise<string[]> {
  const { code, stdout } = await gitRead(worktree, args);
  return code === 0 ? stdout.split("\0").filter(Boolean) : [];
}

async function textAt(worktree: string, ref: string, path: string): Promise<string | null> {
  const { code, stdout } = await gitRead(worktree, ["show", `${ref}:${path}`]);
  return code === 0 ? stdout : null;
}

/**
 * Rewrites the files for which `newTextOf` returns a new text, and returns their paths. Leaves files alone that it
 * can't read or write.
 */
async function rewrite(
  worktree: string,
  paths: readonly string[],
  newTextOf: (path: string, text: string) => Promise<string | null>,
): Promise<string[]> {
  const written: string[] = [];
  for (const path of paths) {
    const file = join(worktree, path);
    try {
      if (!(await resolvesInside(worktree, file))) continue;
      const text = await readFile(file, "utf8");
      const newText = await newTextOf(path, text);
      if (newText === null || newText === text) continue;
      await replaceForeignFile(file, newText);
      written.push(path);
    } catch {
      // The file was deleted or can't be read, for example. Then it is committed as it is.
    }
  }
  return written;
}
