/*
 * Stages edited text for one path by building the index entry directly, so the file on disk is not
 * written. Checks on the entry, its id, links, filters and encoding come first, and only then is a
 * blob stored and the index pointed at its id.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { gitRead, gitRun } from "../../agents/git/run-git.js";
import { gitRunPastLock } from "../../agents/git/run-past-lock.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { GitInputError, IndexConflictError } from "../errors.js";
import type { LineEnd } from "../files/read-file.js";
import { linkTarget, NO_VERSION, readBlobVersion } from "./file-versions.js";
import { hasFilter, LINK_MODE, readIndexEntry } from "./index-entry.js";
import { requireRepo } from "./repo-location.js";

const LIMIT = { timeoutMs: 10_000 };
const CONFLICT = "This file has a merge conflict; resolve it in the editor, then stage it";
const LOSSY = "The staged version is not UTF-8 or mixes line endings, so it is not changed from Focus";
const WHOLE_ONLY = "Only the whole file can be staged: Git keeps something else of it than its text";

/** Replaces the staged text of a file. Throws if it has changed since the page read it. */
export async function writeIndexText(
  folder: string,
  path: string,
  text: string,
  baseId: string | null,
  eol: LineEnd,
): Promise<{ ok: true }> {
  const { realRoot, prefix } = await requireRepo(folder);
  const { entry, conflicted } = await readIndexEntry(realRoot, path);
  if (conflicted) throw new GitInputError(CONFLICT);
  // Null on both sides means the path had no staged entry when read and still has none.
  if ((entry?.id ?? null) !== baseId) throw new IndexConflictError(entry?.id ?? null);
  const isLink = entry?.mode === LINK_MODE || (await linkTarget(join(realRoot, path))) !== null;
  if (isLink || (await hasFilter(realRoot, path))) throw new GitInputError(WHOLE_ONLY);
  const staged = entry ? await readBlobVersion(realRoot, `:./${path}`) : NO_VERSION;
  if (staged.lossy) throw new GitInputError(LOSSY);
  // Expects bare "\n" in the text: "a\r\n" would become "a\r\r\n".
  const input = eol === "crlf" ? text.replaceAll("\n", "\r\n") : text;
  // A new or previously empty file gets the line endings that git would give it. Any other file keeps its line endings.
  const stored = staged.text
    ? await gitRead(realRoot, ["hash-object", "-w", "--stdin", "--no-filters"], { ...LIMIT, input })
    : await gitRun(realRoot, ["hash-object", "-w", "--stdin", `--path=${path}`], { ...LIMIT, input });
  const id = outputOf(stored, "git hash-object failed");
  // An existing entry keeps its mode, so a changed execute bit on disk isn't staged along with the
  // text.
  const mode = entry?.mode ?? (await modeOf(join(realRoot, path)));
  // `--cacheinfo` takes paths from the repository's root, unlike `:./` above: prefix "web/" and
  // path "a.ts" give "web/a.ts".
  const cacheInfo = `${mode},${id},${prefix}${path}`;
  const updated = await gitRunPastLock(realRoot, ["update-index", "--add", "--cacheinfo", cacheInfo], LIMIT);
  outputOf(updated, "git update-index failed");
  return { ok: true };
}

function outputOf({ code, stdout, stderr }: ProcessResult, otherwise: string): string {
  if (code !== 0) throw new Error(stderr.trim() || otherwise);
  return stdout.trim();
}

async function modeOf(file: string): Promise<string> {
  const stats = await stat(file).catch(() => null);
  // Any execute bit counts: 0o744 & 0o111 is 0o100, giving "100755". A file missing on disk gets
  // "100644".
  return stats && (stats.mode & 0o111) !== 0 ? "100755" : "100644";
}
