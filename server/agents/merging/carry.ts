import { copyFile, mkdir, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { EditsCopy } from "../../../common/edits-copy.js";
import { ensureMode } from "../../lib/atomic-write.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import {
  type IndexEntries,
  readCommitEntries,
  readIndexEntries,
  writeIndexEntries,
} from "../git/index-entries.js";
import { isAncestor } from "../git/refs.js";
import { GitCommandError } from "../git/run-git.js";
import { gitRunPastLock } from "../git/run-past-lock.js";
import { undoHalfMove, whileMoving } from "../git/undo-half-move.js";
import { type Exchange, exchangeFile, holds, takeBack } from "./exchange-file.js";
import type { CarriedFile } from "./merge-carried-file.js";
import { KEEP_OPEN_EDITS } from "./try-merge.js";

export { prepareCarry } from "./merge-carried-file.js";

/**
 * The only way in which somebody's checkout moves forward. Quiet, since git would die of having something to say to a
 * server that is gone, with half of the files written.
 */
export const FAST_FORWARD = ["merge", "--quiet", "--ff-only", ...KEEP_OPEN_EDITS, "--end-of-options"];

export type CarryResult = { ok: true; copy?: EditsCopy } | { ok: false; error: string };

type Edit = CarriedFile & Exchange;

/**
 * Moves a checkout forward beneath a person's open edits. They never leave it, so that nothing is missing wherever this
 * is cut off: first each file gets the text that has both. Then the index is told that it holds what comes in, and git
 * leaves a file alone of which it believes that. The person may be typing all the while.
 */
export async function carryLocalChanges(
  checkout: string,
  ref: string,
  files: readonly CarriedFile[],
  backupRoot: string,
): Promise<CarryResult> {
  const backup = join(backupRoot, String(Date.now()));
  const aside = await makeFolderAside(checkout);
  const edits = files.map((carried, index) => ({
    ...carried,
    path: join(checkout, carried.file),
    next: Buffer.from(carried.merged),
    nextPath: join(aside, `${index}.next`),
    originalPath: join(aside, `${index}.original`),
  }));
  let isCopyNeeded = false;
  try {
    const index = await indexFor(checkout, ref, edits);
    // All that needs room on the disk comes before the first change.
    for (const edit of edits) {
      await write(join(backup, edit.file), edit.original, 0o600);
      await write(edit.nextPath, edit.next, modeFor(edit, index));
    }
    const [changed] = await findNot(edits, ({ path, original }) => holds(path, original));
    if (changed) {
      return { ok: false, error: `${changed.file} changed while the card was completing. Complete again.` };
    }

    const failure = await landBeneath(checkout, ref, edits, index);
    if (failure) {
      const { error, state } = failure;
      if (error instanceof FolderNotTrustedError && state === BACK) throw error;
      isCopyNeeded = true;
      return { ok: false, error: `${firstLineOf(error)} ${state} A copy is in ${backup}.` };
    }
    const written = await copyWritten(edits, backup);
    if (written.length === 0) return { ok: true };
    isCopyNeeded = true;
    logWarning("carry", `${written.join(", ")} changed during the carry; kept as is, copy in ${backup}`);
    return { ok: true, copy: { path: backup, files: written } };
  } finally {
    for (const folder of isCopyNeeded ? [aside] : [aside, backup]) {
      await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    }
  }
}

/** Gives the files that somebody else wrote during the landing, and sees to it that their copies are the newest. */
async function copyWritten(edits: readonly Edit[], backup: string): Promise<string[]> {
  const written = await findNot(
    edits,
    async ({ path, next, original, originalPath }) =>
      (await holds(path, next)) && (await holds(originalPath, original)),
  );
  for (const { file, originalPath } of written) {
    // An editor that had the file open may have saved into the one that was replaced.
    await copyFile(originalPath, join(backup, file)).catch(() => undefined);
  }
  return written.map(({ file }) => file);
}

const BACK = "Your changes are back in place.";

/** What went wrong, and how the person's files are now. */
interface Failure {
  error: unknown;
  state: string;
}

/** Null when the checkout has moved. Otherwise all is put back, as far as nobody else has written there. */
async function landBeneath(
  checkout: string,
  ref: string,
  edits: readonly Edit[],
  index: Index,
): Promise<Failure | null> {
  const exchanged: Edit[] = [];
  try {
    for (const edit of edits) {
      if (!(await exchangeFile(edit))) throw new Error(`${edit.file} changed while the card was completing.`);
      exchanged.push(edit);
    }
    await writeIndexEntries(checkout, index.after);
    await fastForward(checkout, ref);
    return null;
  } catch (error) {
    // The hooks come last, and one that had to be stopped undoes nothing.
    if (await isAncestor(checkout, ref, "HEAD")) return null;
    if (!(await restoreIndex(checkout, index))) {
      // With such an index an original would pass for an edit that removes the card's work.
      return { error, state: `The card's changes are in ${namesOf(edits)} already.` };
    }
    const left = exchanged.filter((edit) => !takeBack(edit));
    const isBack = left.length === 0;
    return {
      error,
      state: isBack ? BACK : `${namesOf(left)} changed during the carry and was left as it is.`,
    };
  }
}

async function fastForward(checkout: string, ref: string): Promise<void> {
  const args = [...FAST_FORWARD, ref];
  const result = await whileMoving(checkout, ref, () => gitRunPastLock(checkout, args));
  if (result.code === 0) return;
  await undoHalfMove(checkout, ref, result);
  throw new GitCommandError(args, result);
}

/** The index of the carried files: as it is, and as the fast-forward needs it. */
interface Index {
  before: IndexEntries;
  after: IndexEntries;
}

async function indexFor(checkout: string, ref: string, edits: readonly Edit[]): Promise<Index> {
  const files = edits.map(({ file }) => file);
  const [known, incoming] = await Promise.all([
    readIndexEntries(checkout, files),
    readCommitEntries(checkout, ref, files),
  ]);
  const before = new Map(known);
  const after = new Map(incoming);
  for (const [file, entry] of incoming) {
    const { marks } = known.get(file) ?? entry;
    after.set(file, { ...entry, marks });
    // Without a mode, git takes the file out of the index again.
    if (!known.has(file)) before.set(file, { ...entry, mode: "0" });
  }
  return { before, after };
}

async function restoreIndex(checkout: string, { before }: Index): Promise<boolean> {
  try {
    const now = await readIndexEntries(checkout, [...before.keys()]);
    const isChanged = [...before].some(
      ([file, { id, mode }]) => now.get(file)?.id !== (mode === "0" ? undefined : id),
    );
    if (isChanged) await writeIndexEntries(checkout, before);
    return true;
  } catch {
    return false;
  }
}

/** Whether a file can be run is the card's to change, unless the person has changed it. */
function modeFor({ file, mode }: Edit, { before, after }: Index): number {
  const [was, becomes] = [before, after].map((entries) => entries.get(file)?.mode);
  const isExecutable = (mode & 0o100) !== 0;
  if (was === "0" || was === becomes || isExecutable !== (was === "100755")) return mode;
  return becomes === "100755" ? mode | ((mode & 0o444) >> 2) : mode & ~0o111;
}

/**
 * A folder on the checkout's own disk, where a file needs no room to move. Mostly in git's folder, out of sight of
 * whatever watches the checkout. What a carry that was cut off left there goes.
 */
async function makeFolderAside(checkout: string): Promise<string> {
  const git = await resolveGitEntry(checkout);
  const [own, gits] = await Promise.all([stat(checkout), git && stat(git.gitDir)]);
  const folder = join(git && gits?.dev === own.dev ? git.gitDir : checkout, ".plenara-carry");
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder);
  return folder;
}

async function write(path: string, data: Buffer, mode: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, data, { mode });
  await ensureMode(path, mode);
}

/** The files for which something does not hold, one looked at after another. */
async function findNot(files: readonly Edit[], test: (edit: Edit) => Promise<boolean>): Promise<Edit[]> {
  const left: Edit[] = [];
  for (const edit of files) if (!(await test(edit))) left.push(edit);
  return left;
}

function namesOf(files: readonly CarriedFile[]): string {
  return files.map(({ file }) => file).join(", ");
}

function firstLineOf(error: unknown): string {
  const stderr = error instanceof GitCommandError ? error.stderr : "";
  const lines = `${stderr}\n${errorMessage(error)}`.split("\n").map((line) => line.trim());
  return lines.find(Boolean) ?? "git refused the fast-forward.";
}
