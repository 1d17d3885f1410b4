import type { Stats } from "node:fs";
import { lstat, opendir, realpath } from "node:fs/promises";
import { join } from "node:path";
import type { DraftTestRun } from "../../../../common/cowork/build-your-own.js";
import { RESULT_FILE_MAX_BYTES, resultContentType } from "../../../../common/cowork/chip-package.js";
import { SESSION_FILES } from "../../../agents/session/session-files.js";
import { isInside } from "../../../lib/paths-inside.js";
import { readPinnedFile } from "../../../lib/pinned-file.js";
import type { TestRunFile } from "../registry/test-run-body.js";

const MAX_FILES = 10;
const MAX_BYTES = 20 * 1024 * 1024;
const MAX_PATH_CHARACTERS = 255;
const MAX_ENTRIES = 1_000;
/** The run's checklist. It isn't a result, so the reviewer doesn't get it. */
const STATUS_FILE = SESSION_FILES.runStatus;

interface Entry {
  /** Relative to `output`, with "/" on all systems. */
  path: string;
  stats: Stats;
}

interface ResultEntry extends Entry {
  contentType: string;
}

export interface ResultFiles {
  /** The path of `output`, with all links resolved. */
  folder: string;
  files: ResultEntry[];
  leftOut: DraftTestRun["leftOut"];
}

/**
 * Finds the files of a test run that its reviewer can open, and explains why the others are left out. Doesn't read them
 * yet.
 */
export async function collectTestRunFiles(workspace: string): Promise<ResultFiles> {
  const output = join(workspace, "output");
  const entry = await lstat(output).catch(() => null);
  const folder = entry?.isDirectory() ? await realpath(output).catch(() => null) : null;
  if (folder === null) return { folder: output, files: [], leftOut: [] };
  const { entries, leftOut, isCut } = await listEntries(folder);
  const files: ResultEntry[] = [];
  let bytes = 0;
  for (const found of entries.sort((one, other) => (one.path < other.path ? -1 : 1))) {
    const { path, stats } = found;
    if (path.split("/").at(-1) === STATUS_FILE) continue;
    const contentType = typeOf(path);
    const reason = entryProblem(found) ?? roomProblem(files.length, bytes + stats.size);
    if (reason || !contentType) leftOut.push({ path, reason: reason ?? WRONG_TYPE });
    else {
      files.push({ ...found, contentType });
      bytes += stats.size;
    }
  }
  if (isCut) {
    const reason = `More than ${MAX_ENTRIES} files and folders; only the first ${MAX_ENTRIES} were considered.`;
    leftOut.push({ path: null, reason });
  }
  return { folder, files, leftOut };
}

const WRONG_TYPE = "the reviewer can't open this type of file";

/** Reviewers can also open plain text files, which aren't shown as results elsewhere. */
const typeOf = (path: string) => resultContentType(path) ?? (/[^/]\.txt$/i.test(path) ? "text/plain" : null);

function entryProblem({ path, stats }: Entry): string | null {
  if (stats.isSymbolicLink()) return "it is a link";
  if (!stats.isFile()) return "it isn't an ordinary file";
  if (stats.nlink > 1) return "it is linked to another file";
  if (path.length > MAX_PATH_CHARACTERS || path.includes("\\")) return "its name can't be sent";
  if (!typeOf(path)) return WRONG_TYPE;
  if (stats.size === 0) return "it is empty";
  return stats.size > RESULT_FILE_MAX_BYTES ? "it is over 10 MB" : null;
}

function roomProblem(files: number, bytes: number): string | null {
  if (files >= MAX_FILES) return `a test run takes the first ${MAX_FILES} files`;
  return bytes > MAX_BYTES ? "the test run's files reached 20 MB" : null;
}

async function listEntries(root: string) {
  const entries: Entry[] = [];
  const leftOut: DraftTestRun["leftOut"] = [];
  let seen = 0;

  async function walk(prefix: string): Promise<void> {
    const folder = join(root, prefix);
    if (!isInside(await realpath(folder), root)) {
      leftOut.push({ path: prefix.slice(0, -1), reason: "it is a link" });
      return;
    }
    for await (const { name } of await opendir(folder)) {
      seen += 1;
      if (seen > MAX_ENTRIES) return;
      const path = `${prefix}${name}`;
      // Skip files that are already gone, because the agent may still be working.
      const stats = await lstat(join(root, path)).catch(() => null);
      if (stats?.isDirectory()) await walk(`${path}/`).catch(() => {});
      else if (stats) entries.push({ path, stats });
    }
  }

  await walk("").catch(() => {});
  return { entries, leftOut, isCut: seen > MAX_ENTRIES };
}

/** Reads the files of a test run. Skips files that have changed since they were listed. */
export async function testRunUploadFiles(workspace: string): Promise<TestRunFile[]> {
  const { folder, files } = await collectTestRunFiles(workspace);
  const read: TestRunFile[] = [];
  for (const { path, stats, contentType } of files) {
    const rules = { listed: stats, isAlone: true, isRealPath: true };
    const bytes = await readPinnedFile(join(folder, path), stats.size, rules).catch(() => null);
    if (bytes?.length === stats.size) read.push({ path, contentType, bytes });
  }
  return read;
}
