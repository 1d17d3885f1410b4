import type { StoreGit } from "./store-git.js";
import { SnapshotStepError } from "./store-git.js";

/** "absent": the snapshot doesn't exist, or doesn't contain the file. */
export type SnapshotEntry = { kind: "absent" } | { kind: "tooLarge" } | { kind: "text"; text: string };

const MAX_BYTES = 10 * 1024 * 1024;

/**
 * Reads a file from a snapshot. Throws if the snapshot contains the file but it can't be read, because "absent" would
 * make the user believe that the file is new and can be deleted.
 */
export async function readFileOf(git: StoreGit, ref: string, path: string): Promise<SnapshotEntry> {
  // A file may have a name like ":(top)", which git would interpret.
  const listing = await git.run(["--literal-pathspecs", "ls-tree", "-z", "--", ref, path]);
  if (listing.code !== 0) {
    if (await hasRef(git, ref)) throw new SnapshotStepError("read", listing);
    return { kind: "absent" };
  }
  const [, blob] = /^\d+ blob ([0-9a-f]+)\t/.exec(listing.stdout) ?? [];
  if (!blob) return { kind: "absent" };
  const content = await git.run(["cat-file", "-p", blob], { maxBytes: MAX_BYTES });
  if (content.truncated) return { kind: "tooLarge" };
  if (content.code !== 0) throw new SnapshotStepError("read", content);
  return { kind: "text", text: content.stdout };
}

/** Whether the snapshot exists. Throws if git fails. */
export async function hasRef(git: StoreGit, ref: string): Promise<boolean> {
  const result = await git.run(["rev-parse", "--verify", "-q", ref]);
  // Exit code 1 means that the ref doesn't exist.
  if (result.code !== 0 && result.code !== 1) throw new SnapshotStepError("read", result);
  return result.code === 0;
}
