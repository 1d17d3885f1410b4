/*
 * Creates, renames and deletes files and folders within a working folder. Each operation first
 * resolves its paths with `resolveInWorkspace`, then does its checks and the change inside
 * `withFileOpErrors`, which passes whatever fails there through `toFileOpError`. Whether something
 * exists is judged with `lstat`, so a symbolic link counts as present even if its target is gone.
 */
import { lstat, mkdir, open, rename, rm, unlink } from "node:fs/promises";
import { dirname } from "node:path";
import { isMissing } from "../../lib/file-error.js";
import { FileOpError } from "../errors.js";
import { toFileOpError } from "./read-file.js";
import { resolveInWorkspace } from "./workspace-path.js";

const TAKEN = "That name already exists";

/** Creates an empty file and its missing parent folders. */
export async function createWorkspaceFile(folder: string, path: string): Promise<void> {
  const { abs } = await resolveInWorkspace(folder, path, { forWrite: true });
  await withFileOpErrors(async () => {
    await mkdir(dirname(abs), { recursive: true });
    // The `wx` flag makes `open` fail if the path exists, so a file that is already there is never
    // emptied.
    await (await open(abs, "wx", 0o666)).close();
  });
}

export async function createWorkspaceDir(folder: string, path: string): Promise<void> {
  const { abs } = await resolveInWorkspace(folder, path, { forWrite: true });
  await withFileOpErrors(async () => {
    // A recursive `mkdir` accepts an existing folder silently, so only this check reports the name
    // as taken.
    if (await isThere(abs)) throw new FileOpError("EXISTS", TAKEN);
    await mkdir(abs, { recursive: true });
  });
}

export async function renameWorkspacePath(folder: string, from: string, to: string): Promise<void> {
  const source = await resolveInWorkspace(folder, from, { forWrite: true, followFinal: false });
  const target = await resolveInWorkspace(folder, to, { forWrite: true, followFinal: false });
  await withFileOpErrors(async () => {
    if (!(await isThere(source.abs))) throw new FileOpError("NOT_FOUND", "Nothing to rename");
    // Needed because `rename` can replace an existing file without an error.
    if (await isOther(source.abs, target.abs)) throw new FileOpError("EXISTS", TAKEN);
    await mkdir(dirname(target.abs), { recursive: true });
    await rename(source.abs, target.abs);
  });
}

export async function deleteWorkspacePath(folder: string, path: string): Promise<void> {
  const { abs } = await resolveInWorkspace(folder, path, { forWrite: true, followFinal: false });
  await withFileOpErrors(async () => {
    if (!(await isThere(abs))) throw new FileOpError("NOT_FOUND", "Nothing to delete");
    await rm(abs, { recursive: true });
  });
}

/**
 * Deletes a file after the user has confirmed that. Throws if a folder has replaced the file since, because the user
 * didn't agree to delete that.
 */
export async function deleteWorkspaceFile(folder: string, path: string): Promise<void> {
  const { abs } = await resolveInWorkspace(folder, path, { forWrite: true, followFinal: false });
  await withFileOpErrors(async () => {
    // For a link to a folder, `lstat` describes the link itself, so it passes and `unlink` removes
    // just the link.
    if ((await lstat(abs)).isDirectory()) throw new FileOpError("IS_DIRECTORY", "That path is a folder");
    await unlink(abs);
  });
}

async function withFileOpErrors(change: () => Promise<void>): Promise<void> {
  try {
    await change();
  } catch (error) {
    throw toFileOpError(error);
  }
}

async function isThere(path: string): Promise<boolean> {
  return (await idOf(path)) !== null;
}

/**
 * Whether the new name is already taken. On disks that ignore case, "Readme" and "README" are the same file, and
 * renaming it must work.
 */
async function isOther(source: string, target: string): Promise<boolean> {
  const there = await idOf(target);
  if (there === null) return false;
  // From "Readme" to "README", equal ids mean one file, so the name is free; different ids mean
  // two files, so it is taken. Ids alone wouldn't do, because hard links such as "a" and "b" share
  // one. An unchanged name counts as taken.
  return source === target || source.toLowerCase() !== target.toLowerCase() || there !== (await idOf(source));
}

async function idOf(path: string): Promise<string | null> {
  try {
    // Inode numbers can be too large for a plain number, and rounding could make two files look
    // the same.
    const { dev, ino } = await lstat(path, { bigint: true });
    return `${dev}:${ino}`;
  } catch (error) {
    // Other errors are thrown on, so that a path that can't be examined isn't mistaken for a free
    // name.
    if (isMissing(error)) return null;
    throw error;
  }
}
