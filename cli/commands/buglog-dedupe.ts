/*
 * Cleans the bug logs of one repository in two passes. The first reads each log, prints what is
 * redundant and keeps the new text in memory. The second, only with `apply`, backs up and rewrites
 * the logs that would change. Without `apply`, no file is touched.
 */
import { copyFile, readFile, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isObject } from "../../common/json.js";
import { type BugLogRow, cleanBugRows } from "../../server/agents/memory/bug-rows.js";
import { serializerLikeFile } from "../../server/agents/memory/json-style.js";
import { replaceForeignFile } from "../../server/lib/atomic-write.js";
import { errorMessage } from "../../server/lib/log.js";
import { fail, oneLine, print } from "../output.js";

/**
 * Relative to the repository. Either or both may exist, and each is cleaned on its own.
 */
const LOGS = [".claude/buglog.json", ".skerrow/buglog.json"];

/**
 * Removes what hooks left in a repository's bug logs, and merges rows that say the same. Without `apply`, only reports
 * it.
 */
export async function dedupeBugLogs({ repo, apply }: { repo: string; apply?: boolean }): Promise<void> {
  const folder = resolve(repo);
  const paths = LOGS.map((name) => join(folder, name));
  const files: string[] = [];
  for (const path of paths) if (await isFile(path)) files.push(path);
  if (files.length === 0) return fail(`No bug log at ${paths.join(" or ")}`);

  // From path to new text. A log with nothing to remove never gets in, so it is neither rewritten
  // nor backed up.
  const changed = new Map<string, string>();
  for (const file of files) {
    try {
      const next = reportOn(file, await readFile(file, "utf8"));
      if (next !== null) changed.set(file, next);
    } catch (error) {
      // A log that can't be read or parsed is reported and left out, and the loop goes on with the
      // next one.
      fail(`Could not parse ${file}: ${errorMessage(error)}`);
    }
  }
  if (changed.size === 0) return;
  if (!apply) {
    print("");
    print("Report only. Re-run with --apply to rewrite the files.");
    return;
  }
  for (const [file, text] of changed) {
    // The copy must come first, as it is the only way back after the replacement. It overwrites a
    // .bak from an earlier run.
    await copyFile(file, `${file}.bak`);
    await replaceForeignFile(file, text);
    print(oneLine(`Rewritten ${file}. Previous version saved as ${file}.bak.`));
  }
  print("Commit the change; the next brain sync propagates it to the team.");
}

/** Prints what can be removed, and returns the file's new text. Null if there is nothing to remove. */
function reportOn(file: string, text: string): string | null {
  const log: unknown = JSON.parse(text);
  if (!isObject(log) || !Array.isArray(log.bugs)) throw new Error('It has no list named "bugs".');
  const bugs: unknown[] = log.bugs;
  // Only objects can be judged as rows. The other entries are set aside and put back below.
  const rows = bugs.filter(isObject) as BugLogRow[];
  const { rows: kept, removed } = cleanBugRows(rows, new Date());
  const dropped = rows.length - kept.length;
  if (dropped === 0) {
    print(oneLine(`${file}: ${bugs.length} entries, none redundant. Nothing to do.`));
    return null;
  }
  const others = bugs.filter((row) => !isObject(row));
  // Keeps the log's other keys, and adds version 1 if there is none. Entries that aren't objects
  // are kept, but move behind the rows. The serializer is made from the old text.
  const next = `${serializerLikeFile(text)({ ...log, version: log.version ?? 1, bugs: [...kept, ...others] })}\n`;
  const { autoDetected, moduleLoadStubs, liveCheck, staleStubs, collapsed } = removed;
  const reasons = [
    `${autoDetected} auto-detected`,
    `${moduleLoadStubs} module-load stub`,
    `${liveCheck} live-check row`,
    `${staleStubs} stale empty stub purged`,
    `${collapsed} collapsed`,
    `${((dropped / bugs.length) * 100).toFixed(1)}%`,
  ];
  const kilobytes = (content: string) => `${(content.length / 1024).toFixed(0)} KB`;
  print(oneLine(file));
  // With 40 entries of which 10 are dropped, this prints "40 -> 30" and ends the reasons with
  // "25.0%".
  print(`  entries:  ${bugs.length} -> ${bugs.length - dropped} (${reasons.join(", ")})`);
  print(`  size:     ${kilobytes(text)} -> ${kilobytes(next)}`);
  return next;
}

/**
 * A failing `stat` counts as no file, and so does a folder with that name.
 */
async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}
