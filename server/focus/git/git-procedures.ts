import { realpath } from "node:fs/promises";
import { join } from "node:path";
import type { GitOutcome } from "../../../common/focus/git.js";
import type { ChangedPath, SnapshotSpec } from "../../../common/focus/snapshots.js";
import type { FocusContext } from "../context.js";
import { GitInputError } from "../errors.js";
import type { LineEnd } from "../files/read-file.js";
import { withFiles } from "../files/with-files.js";
import { workspaceRelPath } from "../files/workspace-path.js";
import { focusWorkdir, withFileErrors } from "../guards.js";
import { recordFocusGitAudit } from "./audit.js";
import { listChangesSince, resolveBaseBranch } from "./branch-changes.js";
import { createBranch, deleteBranch, switchBranch } from "./branches.js";
import { type Comparison, type DiffSides, readDiffSides } from "./diff-sides.js";
import { writeIndexText } from "./index-text.js";
import { sortByPath } from "./parse-status.js";
import { isOtherBranch, pullRemote, pushBranch } from "./remotes.js";
import { commitIndex, discardPaths, stagePaths, unstagePaths } from "./stage.js";
import { readWorkingTreeStatus } from "./status.js";
import { inCommitTurn, inFolderTurn, inIndexTurn } from "./turns.js";

export async function diffTexts(
  ctx: FocusContext,
  input: { sessionId: string; path: string; compare: Comparison; base?: string; turn?: number },
): Promise<DiffSides> {
  const workingProjectDir = await focusWorkdir(ctx, input.sessionId);
  const workspace = await ctx.getFocusWorkspace();
  const session = { id: input.sessionId, workingProjectDir };
  return withFileErrors(async () => {
    const path = await workspaceRelPath(workingProjectDir, input.path);
    const n = input.turn;
    const turn =
      n === undefined
        ? undefined
        : { n, ended: await workspace.hasSnapshot(session, { turn: n, at: "end" }) };
    const readSnapshot = async (spec: SnapshotSpec, file: string) => {
      const entry = await workspace.readSnapshotEntry(session, spec, file);
      // Without it every file would look new, and could be deleted as such.
      if (entry.kind === "absent" && !(await workspace.hasSnapshot(session, spec)))
        throw new GitInputError("That snapshot is gone");
      return entry;
    };
    return readDiffSides(workingProjectDir, path, input.compare, { base: input.base, turn, readSnapshot });
  });
}

export async function setIndexText(
  ctx: FocusContext,
  input: { sessionId: string; path: string; text: string; baseId: string | null; eol: LineEnd },
): Promise<{ ok: true }> {
  return withFileErrors(async () => {
    const path = await workspaceRelPath(await focusWorkdir(ctx, input.sessionId), input.path);
    return inIndexTurn(ctx, input.sessionId, ({ realRoot }) =>
      writeIndexText(realRoot, path, input.text, input.baseId, input.eol),
    );
  });
}

interface OnPaths {
  sessionId: string;
  paths: string[];
}

const steps = { stage: stagePaths, unstage: unstagePaths, discard: discardPaths };

export async function changePaths(
  ctx: FocusContext,
  step: keyof typeof steps,
  { sessionId, paths }: OnPaths,
): Promise<GitOutcome> {
  return withFileErrors(async () => {
    const folder = await focusWorkdir(ctx, sessionId);
    const names = await Promise.all(paths.map((path) => workspaceRelPath(folder, path)));
    const run = () => inIndexTurn(ctx, sessionId, ({ realRoot }) => steps[step](realRoot, names));
    if (step !== "discard") return run();
    const realRoot = await realpath(folder);
    return withFiles(
      names.map((name) => join(realRoot, name)),
      run,
    );
  });
}

export function commit(
  ctx: FocusContext,
  { sessionId, message, amend }: { sessionId: string; message: string; amend: boolean },
): Promise<GitOutcome> {
  return withFileErrors(() =>
    inCommitTurn(ctx, sessionId, ({ realRoot }) => commitIndex(realRoot, message, amend)),
  );
}

export function changeBranch(
  ctx: FocusContext,
  { sessionId, name, start }: { sessionId: string; name: string; start?: string },
  isNew: boolean,
): Promise<GitOutcome> {
  return withFileErrors(() =>
    inFolderTurn(ctx, sessionId, (folder) =>
      isNew ? createBranch(folder, name, start) : switchBranch(folder, name),
    ),
  );
}

export function removeBranch(
  ctx: FocusContext,
  { sessionId, name, force }: { sessionId: string; name: string; force: boolean },
) {
  return withFileErrors(() => inFolderTurn(ctx, sessionId, (folder) => deleteBranch(folder, name, force)));
}

export async function pull(ctx: FocusContext, { sessionId }: { sessionId: string }) {
  return withFileErrors(async () => {
    // Refused before anything is fetched, and again before anything changes.
    const folder = await inIndexTurn(ctx, sessionId, async ({ realRoot }) => realRoot);
    return pullRemote(folder, (step) => inFolderTurn(ctx, sessionId, step));
  });
}

export async function push(
  ctx: FocusContext,
  { sessionId, setUpstream }: { sessionId: string; setUpstream?: string },
) {
  const folder = await focusWorkdir(ctx, sessionId);
  return withFileErrors(async () => {
    const outcome = await pushBranch(folder, setUpstream ?? (await branchToSet(folder)));
    await recordFocusGitAudit(ctx, { sessionId, folder, kind: "push" }, { ok: outcome.ok, step: "push" });
    return outcome;
  });
}

/** The current branch, if it would go to one of another name. */
async function branchToSet(folder: string): Promise<string | undefined> {
  const { branch, upstream } = await readWorkingTreeStatus(folder);
  const isOther = branch !== null && upstream !== null && (await isOtherBranch(folder, branch, upstream));
  return isOther ? branch : undefined;
}

export async function branchChanges(folder: string, wanted?: string) {
  const { name: base, mergeBase } = await resolveBaseBranch(folder, wanted);
  return { base, files: mergeBase ? await listChangesSince(folder, mergeBase) : [] };
}

/** What differs from the folder's recorded state; without a record, what git says. */
export async function changedSince(
  ctx: FocusContext,
  { sessionId, ref }: { sessionId: string; ref: "session" | "turn" },
): Promise<{ source: "snapshot" | "git" | "none"; files: ChangedPath[] }> {
  const workingProjectDir = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  const files = await workspace.changedSince({ id: sessionId, workingProjectDir }, ref);
  if (files) return { source: "snapshot", files };
  if (ref === "turn") return { source: "none", files: [] };
  const { staged, unstaged, untracked } = await readWorkingTreeStatus(workingProjectDir);
  const letterOf = (status: string) => (status === "D" || status === "A" ? status : "M");
  const changed = new Map<string, ChangedPath["status"]>([
    ...[...staged, ...unstaged].map(({ path, status }) => [path, letterOf(status)] as const),
    ...untracked.map(({ path }) => [path, "A"] as const),
  ]);
  return { source: "git", files: sortByPath([...changed].map(([path, status]) => ({ status, path }))) };
}
