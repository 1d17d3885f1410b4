import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join, relative } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { branchForWorktree } from "../../../common/worktree-label.js";
import { findBase } from "../../agents/git/find-base.js";
import { forkOf } from "../../agents/git/read-refs.js";
import { gitNew, gitRead } from "../../agents/git/run-git.js";
import type { ChangedFile } from "./changed-files.js";

/*
 * A finished design no longer has a folder, but its files remain on its branch, which is never merged. These functions
 * still identify a file by the path that it had in the folder.
 */

const branchOf = (workspace: string) => `refs/heads/${branchForWorktree(workspace)}`;

export async function filesOnBranch(
  repo: string,
  card: Pick<Card, "baseRef">,
  workspace: string,
): Promise<ChangedFile[]> {
  const branch = branchOf(workspace);
  const [base] = (await findBase(repo, card.baseRef))?.refs ?? [];
  const fork = base && (await forkOf(repo, base, branch));
  if (!fork) return [];
  const changed = ["diff", "--name-only", "-z", "--no-renames", "--diff-filter=d", fork, branch, "--"];
  const { stdout } = await gitRead(repo, changed, { check: true });
  return stdout
    .split("\0")
    .filter(Boolean)
    .map((path) => ({ name: basename(path), path: join(workspace, path) }));
}

/** Matches ordinary files only, and no links. */
const LISTED = /^100(?:644|755) blob ([0-9a-f]+) +(\d+)\t/;

/**
 * Returns the content of a file on the design's branch. Null if the file doesn't exist, is a link, or is larger than
 * `maxBytes`.
 */
export async function readFromBranch(
  repo: string,
  workspace: string,
  file: string,
  maxBytes: number,
): Promise<Buffer | null> {
  const path = relative(workspace, file);
  const { stdout } = await gitRead(repo, ["ls-tree", "-l", "-z", branchOf(workspace), "--", path]);
  const [, blob = "", size] = LISTED.exec(stdout) ?? [];
  if (!blob || Number(size) > maxBytes) return null;
  const folder = await mkdtemp(join(tmpdir(), "plenara-file-"));
  try {
    // Let git write a file, because we would read its output as text, and this may be a picture.
    const unpack = [`--git-dir=${join(repo, ".git")}`, "unpack-file", blob];
    const written = await gitNew(unpack, { cwd: folder, check: true });
    return await readFile(join(folder, basename(written.stdout.trim())));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
