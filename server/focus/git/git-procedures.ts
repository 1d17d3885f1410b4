/*
 * Connects the requests of a focus session with the git functions of this folder. A request names
 * a session, from which the working directory is looked up, and the paths it contains are checked
 * against that directory. Changes then run under a lock that fits their reach: the index lock for
 * staging, the commit lock for commits, and the folder lock for branches and for the changing step
 * of a pull. Pushing and reading take none of these locks. Errors in the changing procedures pass
 * through `withFileErrors`, while refusals by git come back as outcomes.
 */
import { realpath } from "node:fs/promises";
import { join } from "node:path";
import type { GitOutcome } from "../../../common/focus/git.js";
import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import type { FocusContext } from "../context.js";
import { GitInputError } from "../errors.js";
import type { LineEnd } from "../files/read-file.js";
import { withFileLocks } from "../files/with-file-locks.js";
import { isLikeOption, workspaceRelPath } from "../files/workspace-path.js";
import { focusWorkdir, withFileErrors } from "../guards.js";
import { objectNamed } from "./ask-git.js";
import { recordFocusGitAudit } from "./audit.js";
import { listChangesSince, resolveBaseBranch } from "./branch-changes.js";
import { createBranch, deleteBranch, switchBranch } from "./branches.js";
import { type Comparison, type DiffSides, readDiffSides } from "./diff-sides.js";
import { withCommitLock, withFolderLock, withIndexLock } from "./index-lock.js";
import { writeIndexText } from "./index-text.js";
import { sortByPath } from "./parse-status.js";
import { isOtherBranch, pullRemote, pushBranch } from "./remotes.js";
import type { RepoLocation } from "./repo-location.js";
import { commitIndex, discardPaths, type StageOptions, stagePaths, unstagePaths } from "./stage.js";
import { readWorkingTreeStatus } from "./status.js";

/**
 * Collects what `readDiffSides` needs but can't look up itself: the checked path, the state of the
 * turn, and access to the session's snapshots.
 */
export async function diffTexts(
  ctx: FocusContext,
  input: { sessionId: string; path: string; compare: Comparison; base?: string; turn?: number },
): Promise<DiffSides> {
  const workingProjectDir = await focusWorkdir(ctx, input.sessionId);
  const workspace = await ctx.getFocusWorkspace();
  const session = { id: input.sessionId, workingProjectDir };
  return withFileErrors(async () => {
    const path = await workspaceRelPath(workingProjectDir, input.path);
    // While turn 3 is still running, it has no snapshot from its end. `ended` is then false, and
    // "turnAt" compares the start of the turn with the file on disk.
    const n = input.turn;
    const turn =
      n === undefined
        ? undefined
        : { n, ended: await workspace.hasSnapshot(session, { turn: n, at: "end" }) };
    const readSnapshot = async (spec: SnapshotSpec, file: string) => {
      const entry = await workspace.readSnapshotEntry(session, spec, file);
      // Throw if the whole snapshot is missing. Otherwise every file would look new, and the user might delete it as
      // such.
      if (entry.kind === "absent" && !(await workspace.hasSnapshot(session, spec)))
        throw new GitInputError("That snapshot is gone");
      return entry;
    };
    const wasThere = (spec: SnapshotSpec, file: string) => workspace.wasThere(session, spec, file);
    const options = { base: input.base, turn, readSnapshot, wasThere };
    return readDiffSides(workingProjectDir, path, input.compare, options);
  });
}

/**
 * Replaces the staged text of one file and leaves the file on disk alone. `baseId` is the index
 * entry that the caller's text was based on. If the entry has changed since, the call is refused,
 * so that a text staged in between isn't lost.
 */
export async function setIndexText(
  ctx: FocusContext,
  input: { sessionId: string; path: string; text: string; baseId: string | null; eol: LineEnd },
): Promise<{ ok: true }> {
  return withFileErrors(async () => {
    const path = await workspaceRelPath(await focusWorkdir(ctx, input.sessionId), input.path);
    return withIndexLock(ctx, input.sessionId, ({ realRoot }) =>
      writeIndexText(realRoot, path, input.text, input.baseId, input.eol),
    );
  });
}

interface OnPaths extends StageOptions {
  sessionId: string;
  paths: string[];
}

/**
 * The three functions take the same arguments, so `changePaths` can choose one by its name.
 */
const steps = { stage: stagePaths, unstage: unstagePaths, discard: discardPaths };

/**
 * Stages, unstages or discards several files in one step. Paths are checked before any lock is
 * taken, and one path outside the rules rejects the whole call, apart from the names that
 * `withoutRefusedNames` leaves out.
 */
export async function changePaths(
  ctx: FocusContext,
  step: keyof typeof steps,
  { sessionId, paths, withRepositories }: OnPaths,
): Promise<GitOutcome> {
  return withFileErrors(async () => {
    const folder = await focusWorkdir(ctx, sessionId);
    const { wanted, note } = withoutRefusedNames(paths);
    const names = await Promise.all(wanted.map((path) => workspaceRelPath(folder, path)));
    const run = async (): Promise<GitOutcome> => {
      const change = ({ realRoot }: RepoLocation) => steps[step](realRoot, names, { withRepositories });
      const outcome = await withIndexLock(ctx, sessionId, change);
      // The outcome can have a note of its own, so the two are joined instead of one replacing the
      // other.
      const notes = [outcome.note, note].filter((each) => each !== undefined);
      return notes.length > 0 ? { ...outcome, note: notes.join(" ") } : outcome;
    };
    // Staging and unstaging change the index, but discarding also rewrites or deletes files on
    // disk. It therefore takes the locks of those files too, and takes them before the index lock.
    if (step !== "discard") return run();
    // The locks are named by full path. Resolving symlinks first gives a file the same name
    // however its folder was reached.
    const realRoot = await realpath(folder);
    return withFileLocks(
      names.map((name) => join(realRoot, name)),
      run,
    );
  });
}

/**
 * Leaves out files whose path is refused because a name in it begins with "-", so that the others can still be changed.
 * If all paths are refused, returns them, and the change fails with the usual error.
 */
function withoutRefusedNames(paths: readonly string[]): { wanted: readonly string[]; note?: string } {
  // Tests each part of the path, so "src/-x/a.txt" is refused as well as "-x".
  const isRefused = (path: string) => path.split("/").some(isLikeOption);
  const refused = paths.filter(isRefused);
  // For "a" and "-b", only "a" is changed and the note names "-b". For "-b" alone, the path is
  // passed on.
  if (refused.length === 0 || refused.length === paths.length) return { wanted: paths };
  const isOne = refused.length === 1;
  const note = `${refused.join(", ")} ${isOne ? "was" : "were"} left out: no name may begin with "-" here.`;
  return { wanted: paths.filter((path) => !isRefused(path)), note };
}

/**
 * Reads the new hash while the lock is still held, so that it belongs to this commit and not to a
 * later one. The hash is null if the commit was refused.
 */
export function commit(
  ctx: FocusContext,
  { sessionId, message, amend }: { sessionId: string; message: string; amend: boolean },
): Promise<GitOutcome & { hash: string | null }> {
  return withFileErrors(() =>
    withCommitLock(ctx, sessionId, async ({ realRoot }) => {
      const outcome = await commitIndex(realRoot, message, amend);
      // Ignore the error, because the commit has succeeded even if git can't return its hash.
      const hash = outcome.ok ? await objectNamed(realRoot, "HEAD").catch(() => null) : null;
      return { ...outcome, hash };
    }),
  );
}

/**
 * Takes the folder lock rather than the index lock, because switching can rewrite files anywhere
 * in the repository, even outside the session's folder.
 */
export function changeBranch(
  ctx: FocusContext,
  { sessionId, name, start }: { sessionId: string; name: string; start?: string },
  isNew: boolean,
): Promise<GitOutcome> {
  return withFileErrors(() =>
    withFolderLock(ctx, sessionId, (folder) =>
      isNew ? createBranch(folder, name, start) : switchBranch(folder, name),
    ),
  );
}

export function removeBranch(
  ctx: FocusContext,
  { sessionId, name, force }: { sessionId: string; name: string; force: boolean },
) {
  return withFileErrors(() => withFolderLock(ctx, sessionId, (folder) => deleteBranch(folder, name, force)));
}

export async function pull(ctx: FocusContext, { sessionId }: { sessionId: string }) {
  return withFileErrors(async () => {
    // Check before fetching whether the repository may be changed, and check again before changing it.
    const folder = await withIndexLock(ctx, sessionId, async ({ realRoot }) => realRoot);
    // The lock from the check above has been released by now, so fetching doesn't block other
    // work. `pullRemote` gets a function that takes the folder lock just for the step it is given.
    return pullRemote(folder, (step) => withFolderLock(ctx, sessionId, step));
  });
}

export async function push(
  ctx: FocusContext,
  { sessionId, setUpstream }: { sessionId: string; setUpstream?: string },
) {
  const folder = await focusWorkdir(ctx, sessionId);
  return withFileErrors(async () => {
    // A name from the caller wins. If `branchToSet` returns undefined too, `pushBranch` gets no
    // new upstream to set.
    const outcome = await pushBranch(folder, setUpstream ?? (await branchToSet(folder)));
    // A refused push is recorded as well, with `ok: false`. If `pushBranch` throws, this line
    // isn't reached and nothing is recorded.
    await recordFocusGitAudit(ctx, { sessionId, folder, kind: "push" }, { ok: outcome.ok, step: "push" });
    return outcome;
  });
}

/**
 * Returns the current branch if it tracks a remote branch with another name. A push must create a new remote branch
 * then, instead of changing that one.
 */
async function branchToSet(folder: string): Promise<string | undefined> {
  const { branch, upstream } = await readWorkingTreeStatus(folder);
  const isOther = branch !== null && upstream !== null && (await isOtherBranch(folder, branch));
  return isOther ? branch : undefined;
}

/**
 * Returns no files if there is no common commit to compare with, even if `base` has a name.
 */
export async function branchChanges(folder: string, wanted?: string) {
  const { name: base, mergeBase } = await resolveBaseBranch(folder, wanted);
  return { base, files: mergeBase ? await listChangesSince(folder, mergeBase) : [] };
}

/**
 * Returns what has changed since the snapshot. Without a snapshot, returns the uncommitted changes for "session", and
 * nothing for "turn". The source is then "unrecorded" if the agent has worked here anyway, or if the folder can't be
 * recorded.
 */
export async function changedSince(
  ctx: FocusContext,
  { sessionId, ref }: { sessionId: string; ref: "session" | "turn" },
): Promise<{ source: "snapshot" | "git" | "none" | "unrecorded"; files: ChangedPath[] }> {
  const workingProjectDir = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  const session = { id: sessionId, workingProjectDir };
  const files = await workspace.changedSince(session, ref);
  // An empty list is a valid answer here: the snapshot exists and nothing has changed since.
  if (files) return { source: "snapshot", files };
  const isUnrecorded = await workspace.isUnrecorded(session);
  if (ref === "turn") return { source: isUnrecorded ? "unrecorded" : "none", files: [] };
  const { staged, unstaged, untracked } = await readWorkingTreeStatus(workingProjectDir);
  // Reduces git's letters to the three used for snapshots. A renamed file, "R", counts as "M"
  // under its new path.
  const letterOf = (status: string) => (status === "D" || status === "A" ? status : "M");
  // A path can be both staged and unstaged. The map keeps it once, with the later letter: staged
  // as "M" and then deleted on disk gives "D".
  const changed = new Map<string, ChangedPath["status"]>([
    ...[...staged, ...unstaged].map(({ path, status }) => [path, letterOf(status)] as const),
    ...untracked.map(({ path }) => [path, "A"] as const),
  ]);
  const source = isUnrecorded ? "unrecorded" : "git";
  return { source, files: sortByPath([...changed].map(([path, status]) => ({ status, path }))) };
}
