import { randomUUID } from "node:crypto";
import { parseJson } from "../../../common/json.js";
import { errorMessage, log, logFailure, logWarning } from "../../lib/log.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { cloneGit, cloneGitLine, withTempFolder } from "./clone-git.js";
import { beginMove, emptyTreeOf } from "./clone-state.js";
import { isDesignRepoHere, withClone, withDesignRepo } from "./design-repo.js";
import { finishMove } from "./repair-clone.js";
import { commitChanges, mergeInto } from "./replay-commits.js";
import { changesBetween, type Entry, filesOf } from "./tree-changes.js";

/** Each publish has a ref below this name while its pages are in the repository but not yet completely uploaded. */
const REFS = "refs/plenara-uploads/";

/** The uploads of this process. All others belong to a server that was killed. */
const ownUploads = new Set<string>();

/**
 * Registers an upload. Call this before the publish commits anything. Its commit messages must contain `uploadMark`, so
 * that the commits can be found again.
 */
export async function beginUpload(dir: string): Promise<string> {
  const id = randomUUID();
  ownUploads.add(id);
  await cloneGit(dir, ["update-ref", REFS + id, await emptyTreeOf(dir)]);
  return id;
}

/**
 * Returns a paragraph for the commit message, by which the commit is found again. The commit's id can't be used for
 * that, because it changes if a colleague pushes first.
 */
export const uploadMark = (id: string) => `\n\nPublish: ${id}`;

/**
 * Deletes the record of an upload. Call this when all pages have been uploaded, or when nothing was pushed for them.
 */
export async function endUpload(id: string): Promise<void> {
  await cloneGit(getDesignRepoDir(), ["update-ref", "-d", REFS + id]).catch((error: unknown) => {
    logFailure("dna-git", `the publish ${id} is still noted`, error);
  });
  ownUploads.delete(id);
}

/**
 * Undoes what was pushed for a failed upload, but not what others have changed since. If the remote can't be reached,
 * the next push also sends this change. Never throws.
 */
async function undoUpload(id: string): Promise<void> {
  try {
    await withClone(({ dir }) => undoPublish(dir, id));
  } catch (error) {
    logFailure("dna-git", `the publish ${id} could not be taken back; the next start tries again`, error);
    return;
  } finally {
    ownUploads.delete(id);
  }
  await withDesignRepo(async () => undefined).catch((error: unknown) => {
    logWarning("dna-git", `a publish was taken back on this machine alone: ${errorMessage(error)}`);
  });
}

/**
 * Uploads the pages of a push, and undoes the push if that fails. Otherwise the site could go live with these pages
 * later, and the studio would refer to a version that doesn't exist.
 */
export async function uploadPushed<Uploaded>(
  id: string | undefined,
  upload: () => Promise<Uploaded>,
): Promise<Uploaded> {
  if (!id) return upload();
  try {
    const uploaded = await upload();
    await endUpload(id);
    return uploaded;
  } catch (error) {
    await undoUpload(id);
    throw error;
  }
}

/**
 * Undoes the pushes whose uploads were interrupted when a server was killed. Call this when the server starts and
 * before each publish, because undoing them after a publish would undo its pages too.
 * If the remote can't be reached, the pushes stay, because a colleague may have continued from them. Never throws.
 */
export async function undoInterruptedUploads(): Promise<void> {
  if (!(await isDesignRepoHere())) return;
  const find = ["for-each-ref", "--format=%(refname)", REFS];
  const refs = await cloneGitLine(getDesignRepoDir(), find, { check: false });
  const ids = refs.split("\n").flatMap((ref) => ref.slice(REFS.length) || []);
  for (const id of ids.filter((one) => !ownUploads.has(one))) {
    log("dna-git", `taking back the publish ${id}, which was cut off`);
    await withDesignRepo(({ dir }) => undoPublish(dir, id)).catch((error: unknown) => {
      logFailure("dna-git", `the publish ${id} could not be taken back; the next pass tries again`, error);
    });
  }
}

async function undoPublish(dir: string, id: string): Promise<void> {
  // Do nothing if another process has already undone this publish, because the same pages may have been published again
  // since.
  if (!(await cloneGitLine(dir, ["rev-parse", "-q", "--verify", REFS + id], { check: false }))) return;
  const head = await cloneGitLine(dir, ["rev-parse", "-q", "--verify", "HEAD"], { check: false });
  if (head) {
    const find = ["log", "--format=%H %P", "--fixed-strings", `--grep=${uploadMark(id).trim()}`, head];
    const commits = (await cloneGitLine(dir, find)).split("\n").filter(Boolean);
    const isBuiltOn = commits[0] !== undefined && (await isPublishedSince(dir, head, commits[0]));
    const target = isBuiltOn ? head : await undoCommits(dir, head, commits);
    if (target !== head) {
      await beginMove(dir, head, target);
      await finishMove(dir);
    }
  }
  await cloneGit(dir, ["update-ref", "-d", REFS + id]);
}

/**
 * Whether the design has been published again since this commit. That version contains the same pages, so clients
 * already see them.
 */
async function isPublishedSince(dir: string, head: string, line: string): Promise<boolean> {
  const [commit = ""] = line.split(" ");
  const names = ["diff-tree", "--root", "-r", "--no-commit-id", "--name-only", commit];
  const record = (await cloneGitLine(dir, names)).split("\n").find((path) => path.endsWith("/dna.json"));
  if (!record) return false;
  const publishAt = async (at: string) => {
    const text = await cloneGitLine(dir, ["cat-file", "blob", `${at}:${record}`], { check: false });
    const { version, updatedAt }: { version?: unknown; updatedAt?: unknown } = Object(parseJson(text));
    return `${version} ${updatedAt}`;
  };
  return (await publishAt(commit)) !== (await publishAt(head));
}

/**
 * Undoes commits, newest first. Each entry of `commits` has the id of a commit and of its parent. Keeps files in which
 * others have changed the same lines since.
 */
function undoCommits(dir: string, head: string, commits: readonly string[]): Promise<string> {
  return withTempFolder(dir, async (tempFolder) => {
    const files = await filesOf(dir, head);
    const undone = new Map<string, Entry | null>();
    for (const line of commits) {
      const [commit = "", parent] = line.split(" ");
      const before = parent || (await emptyTreeOf(dir));
      for (const change of await changesBetween(dir, commit, before, "latin1")) {
        const merged = await mergeInto(dir, tempFolder, files, new Set(), [change]);
        for (const [path, entry] of merged ?? []) {
          undone.set(path, entry);
          if (entry) files.set(path, entry);
          else files.delete(path);
        }
      }
    }
    if (undone.size === 0) return head;
    return commitChanges(dir, tempFolder, head, undone, "take back a publish that did not reach its address");
  });
}
