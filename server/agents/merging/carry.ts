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
 * Moves a user's checkout forward to the commit that follows these arguments. Without `--quiet`, git would report its
 * progress, and die with half of the files updated if the server has exited.
 */
export const FAST_FORWARD = ["merge", "--quiet", "--ff-only", ...KEEP_OPEN_EDITS, "--end-of-options"];

export type CarryResult = { ok: true; copy?: EditsCopy } | { ok: false; error: string };

type Edit = CarriedFile & Exchange;

/**
 * Fast-forwards a checkout underneath the user's uncommitted changes, while they may go on typing. The changes never
 * leave the checkout, so nothing is missing if this is interrupted. First each file gets the merged text. Then the
 * index is set to what the new commit contains, which makes git leave those files alone.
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
    // Do everything that needs disk space before the first change, because the disk may be full.
    for (const edit of edits) {
      await write(join(backup, edit.file), edit.original, 0o600);
      await write(edit.nextPath, edit.next, modeFor(edit, index));
    }
    const [changed] = await findFailing(edits, ({ path, original }) => holds(path, original));
    if (changed) {
      return { ok: false, error: `${changed.file} changed while the card was completing. Complete again.` };
    }

    const failure = await fastForwardUnderEdits(checkout, ref, edits, index);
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

/**
 * Returns the files that were written to during the fast-forward, for example by an editor, and makes sure that their
 * backup copies are up to date.
 */
async function copyWritten(edits: readonly Edit[], backup: string): Promise<string[]> {
  const written = await findFailing(
    edits,
    async ({ path, next, original, originalPath }) =>
      (await holds(path, next)) && (await holds(originalPath, original)),
  );
  for (const { file, originalPath } of written) {
    // Copy the original again, because an editor that had the file open may have saved to it, and it is no longer in
    // the checkout.
    await copyFile(originalPath, join(backup, file)).catch(() => undefined);
  }
  return written.map(({ file }) => file);
}

const BACK = "Your changes are back in place.";

/** What went wrong, and the state of the user's files. */
interface Failure {
  error: unknown;
  state: string;
}

/**
 * Puts the merged files into the checkout and fast-forwards it. Null if that worked. Otherwise restores what it can,
 * except files that have been changed since.
 */
async function fastForwardUnderEdits(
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
    // Even if a hook failed or was stopped, the fast-forward is complete, because hooks run last.
    if (await isAncestor(checkout, ref, "HEAD")) return null;
    if (!(await restoreIndex(checkout, index))) {
      // Keep the merged files, because with this index the original ones would look like edits that revert the card's
      // work.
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

/**
 * The index entries of the files in which the user's uncommitted changes were merged with the card's, before and after
 * the fast-forward.
 */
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
    // If the file isn't in the index yet, record mode 0, so that restoring the old entries removes the file again.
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

/**
 * Returns the permissions for a file with the user's changes. If the card has changed whether the file is executable,
 * applies that, unless the user has changed it too.
 */
function modeFor({ file, mode }: Edit, { before, after }: Index): number {
  const [was, becomes] = [before, after].map((entries) => entries.get(file)?.mode);
  const isExecutable = (mode & 0o100) !== 0;
  if (was === "0" || was === becomes || isExecutable !== (was === "100755")) return mode;
  return becomes === "100755" ? mode | ((mode & 0o444) >> 2) : mode & ~0o111;
}

/**
 * Creates a folder on the checkout's own disk, so that moving files needs no space. Prefers git's folder, which file
 * watchers don't see. Removes what an earlier, interrupted fast-forward left there.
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

/** The files that fail a test, checked one after another. */
async function findFailing(files: readonly Edit[], test: (edit: Edit) => Promise<boolean>): Promise<Edit[]> {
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
