import type { StoreGit } from "./store-git.js";
import { SnapshotStepError } from "./store-git.js";

/** "absent": the snapshot, or the file in it, is not there. */
export type SnapshotEntry = { kind: "absent" } | { kind: "tooLarge" } | { kind: "text"; text: string };

const MAX_BYTES = 10 * 1024 * 1024;

/** A file as a snapshot holds it. Fails when it is there and can't be read: "absent" would let people delete it. */
export async function readFileOf(git: StoreGit, ref: string, path: string): Promise<SnapshotEntry> {
  // A file may be called ":(top)".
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

/** Fails when git can't say. */
export async function hasRef(git: StoreGit, ref: string): Promise<boolean> {
  const result = await git.run(["rev-parse", "--verify", "-q", ref]);
  // Without a message and with this code, git says that there is none.
  if (result.code !== 0 && result.code !== 1) throw new SnapshotStepError("read", result);
  return result.code === 0;
}
