import { randomBytes } from "node:crypto";
import { link, lstat, mkdir, open, realpath, rename, rm } from "node:fs/promises";
import { dirname, isAbsolute, join, sep } from "node:path";
import { errorCode, isMissing } from "../../server/lib/file-error.js";

/**
 * Checks the file that an agent wants to write, which must be inside the card's worktree. Returns its path, or throws
 * an error that says what is wrong.
 */
export async function checkOutput(worktree: string, out: unknown, overwrite: boolean): Promise<string> {
  if (typeof out !== "string" || !out.trim()) {
    throw new Error("Give out, a file path relative to the worktree.");
  }
  if (out.includes("\0")) throw new Error("out must not contain a NUL character.");
  if (isAbsolute(out) || out.startsWith("\\") || /^[a-z]:/i.test(out)) {
    throw new Error("out must be relative to the worktree, not absolute.");
  }
  const parts = out.split(/[/\\]/);
  if (parts.includes("..")) throw new Error("out must not contain a .. segment.");
  if (["", "."].includes(parts.at(-1) ?? "")) throw new Error("out must name a file, not a folder.");

  const target = join(worktree, ...parts);
  await assertInside(worktree, await nearestFolder(dirname(target)));
  const stats = await lstat(target).catch(ifMissing);
  if (stats?.isSymbolicLink()) throw new Error("out is a symlink; refusing to write through it.");
  if (stats?.isDirectory()) throw new Error("out must name a file, not a folder.");
  if (stats && !overwrite) throw alreadyThere(out);
  return target;
}

async function assertInside(worktree: string, folder: string): Promise<void> {
  const top = await realpath(worktree);
  // A broken symlink counts as outside too, because somebody may create its target later.
  const real = await realpath(folder).catch(() => "");
  if (real !== top && !real.startsWith(top + sep)) throw new Error("out resolves outside the worktree.");
}

async function nearestFolder(folder: string): Promise<string> {
  return (await lstat(folder).catch(ifMissing)) ? folder : nearestFolder(dirname(folder));
}

function ifMissing(error: unknown): null {
  if (isMissing(error) || errorCode(error) === "ENOTDIR") return null;
  throw error;
}

const alreadyThere = (out: string) => new Error(`${out} already exists. Pass overwrite: true to replace it.`);

/**
 * Lets `fill` write a temporary file, which only becomes the output once it is complete. Without `overwrite`, the first
 * of two writers wins.
 */
export async function writeOutput<T>(
  worktree: string,
  out: string,
  overwrite: boolean,
  fill: (write: (piece: Uint8Array) => Promise<unknown>) => Promise<T>,
): Promise<T> {
  const target = await checkOutput(worktree, out, overwrite);
  const folder = dirname(target);
  await mkdir(folder, { recursive: true });
  await assertInside(worktree, folder);
  const temporary = join(folder, `.studio-${randomBytes(8).toString("hex")}.tmp`);
  try {
    const file = await open(temporary, "wx", 0o644);
    let result: T;
    try {
      result = await fill((piece) => file.writeFile(piece));
    } finally {
      await file.close();
    }
    if (overwrite) await rename(temporary, target);
    else {
      await link(temporary, target).catch((error: unknown) => {
        throw errorCode(error) === "EEXIST" ? alreadyThere(out) : error;
      });
    }
    return result;
  } finally {
    await rm(temporary, { force: true });
  }
}
