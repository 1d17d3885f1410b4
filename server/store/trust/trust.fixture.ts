/*
 * Builds the folders, files, programs and pipes that tests of the trust scan work on, and turns
 * findings into lines that are easy to compare.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdir, mkdtemp, realpath, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { FolderTrustEntry } from "./types.js";

/** Creates a folder outside any repository. */
export async function makeFolder(files: Record<string, string> = {}): Promise<string> {
  // The temporary folder can itself be behind a link, as on macOS. Resolving it gives tests the
  // path without links.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "f-")));
  await writeFiles(folder, files);
  return folder;
}

export async function writeFiles(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

export async function writeProgram(path: string, text = "#!/bin/sh\n"): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  // Set separately, because the umask would limit a mode given to `writeFile`, and an existing
  // file would keep its old one.
  await chmod(path, 0o755);
}

export function makePipe(path: string): void {
  execFileSync("mkfifo", [path]);
}

/** Returns one line for each finding, as "<key> = <value> (<source>)". */
export function linesOf(entries: readonly FolderTrustEntry[] = []): string[] {
  return entries.map(({ key, value, source }) => `${key} = ${value} (${source})`);
}
