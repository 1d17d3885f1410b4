/*
 * Copies the changed files of a session to a place where an agent can read them, and writes a list
 * that gives the outcome for each file it tried. Files are handled one after the other, because
 * each copy reduces the room left for the next. A file that fails a check becomes a line with the
 * reason, while an unexpected error ends the whole copy.
 */
import type { Stats } from "node:fs";
import { lstat, mkdir, realpath, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { errorCode } from "../../../lib/file-error.js";
import { isInside } from "../../../lib/paths-inside.js";
import { PinnedFileError, readPinnedFile } from "../../../lib/pinned-file.js";
import type { ChangedFile } from "../../transcript/changed-files.js";
import { isStrictlyInside } from "../registry/capability.js";
import { onOneLine } from "./session-digest.js";

/** An agent gets at most this many files of a session. */
export const SESSION_MAX_FILES = 50;
const FILE_MAX_BYTES = 1024 * 1024;
const ALL_MAX_BYTES = 5 * 1024 * 1024;

const CONTROL = /[\u0000-\u001f\u007f\u0085\u2028\u2029]/;

/** Thrown if a file can't be copied. Its message completes the line "not copied, …" in `files.md`. */
class NotCopiedError extends Error {}

/**
 * Copies the files that a session changed into `source/files`, and lists in `source/files.md` which ones were copied.
 * `files` is null if the session's folder no longer exists.
 */
export async function copySessionFiles(
  source: string,
  workspace: string,
  files: readonly ChangedFile[] | null,
): Promise<void> {
  const lines = files ? await copyAll(join(source, "files"), workspace, files) : [FOLDER_GONE];
  // Runs last, so an unexpected error above leaves no list. `source` must already exist, because
  // with no files to copy nothing here creates it.
  await writeFile(join(source, "files.md"), ["# Files the session changed", "", ...lines, ""].join("\n"));
}

const FOLDER_GONE = "The session's folder is gone, so its files could not be copied.";

async function copyAll(target: string, workspace: string, files: readonly ChangedFile[]): Promise<string[]> {
  if (files.length === 0) return ["The session didn't leave any changed files."];
  const lines: string[] = [];
  let bytes = 0;
  // Refused files count towards the 50 as well.
  for (const { path } of files.slice(0, SESSION_MAX_FILES)) {
    const name = relative(workspace, path);
    const shown = onOneLine(name);
    try {
      // With 4.5 MB copied, 0.5 MB of room is left. A file of 0.7 MB is then refused, but a later
      // one of 0.1 MB is still copied.
      const content = await readForCopy(workspace, name, ALL_MAX_BYTES - bytes);
      await mkdir(dirname(join(target, name)), { recursive: true });
      await writeFile(join(target, name), content);
      bytes += content.length;
      lines.push(`- ${shown}: copied to source/files/${shown}`);
    } catch (error) {
      if (!(error instanceof NotCopiedError)) throw error;
      lines.push(`- ${shown}: not copied, ${error.message}`);
    }
  }
  if (files.length > SESSION_MAX_FILES) {
    lines.push(
      "",
      `The session changed more than ${SESSION_MAX_FILES} files. Only the first ${SESSION_MAX_FILES} are listed here.`,
    );
  }
  return lines;
}

async function readForCopy(workspace: string, name: string, room: number): Promise<Buffer> {
  if (!isStrictlyInside(workspace, name)) throw new NotCopiedError("it is outside the session's folder");
  if (CONTROL.test(name)) throw new NotCopiedError("its name has characters the Agent can't read safely");
  // The list shows the name on one line. If that changed the name, the path in the list wouldn't
  // lead to the copy.
  if (onOneLine(name) !== name) {
    throw new NotCopiedError("its name has spacing the Agent can't read safely");
  }
  const path = join(workspace, name);
  // `lstat` doesn't follow a link, so `checkEntry` can see and refuse one.
  const stats = await lstat(path).catch(refuseUnreadable);
  checkEntry(stats);
  // Resolves links in the folders along the way, which `lstat` on the file doesn't reveal. The
  // workspace is resolved too, since it may itself be reached through a link.
  const [top, realPath] = await Promise.all([realpath(workspace), realpath(path)]).catch(refuseUnreadable);
  if (!isInside(realPath, top)) throw new NotCopiedError("it is outside the session's folder");
  if (stats.size > FILE_MAX_BYTES) throw new NotCopiedError("it is larger than 1 MB");
  if (stats.size > room) throw new NotCopiedError("the copies reached 5 MB");
  try {
    return await readPinnedFile(realPath, stats.size, { listed: stats, isAlone: true, isRealPath: true });
  } catch (error) {
    throw new NotCopiedError(
      error instanceof PinnedFileError ? "it changed while it was being copied" : "it couldn't be read",
    );
  }
}

function refuseUnreadable(error: unknown): never {
  // ENOTDIR means that a parent folder in the path is now a file.
  const isGone = ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");
  throw new NotCopiedError(isGone ? "it is no longer there" : "it couldn't be read");
}

function checkEntry(stats: Stats): void {
  if (stats.isSymbolicLink()) throw new NotCopiedError("it is a link");
  if (!stats.isFile()) throw new NotCopiedError("it isn't an ordinary file");
  // A hard link has no target to resolve, so the link count is the only sign that the content also
  // has another name, perhaps outside the folder.
  if (stats.nlink > 1) throw new NotCopiedError("it is linked to another file");
}
