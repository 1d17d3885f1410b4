import { shellWord } from "../../../common/shell-word.js";
import { LONG_GIT_MS } from "../../agents/git/git-call.js";
import { usualRemote } from "../../agents/git/refs.js";
import { gitRead, runDetachedGit } from "../../agents/git/run-git.js";
import { gitRunPastLock } from "../../agents/git/run-past-lock.js";
import { undoHalfMove } from "../../agents/git/undo-half-move.js";
import { FAST_FORWARD } from "../../agents/merging/carry.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { askRepo, objectNamed } from "./ask-git.js";
import { assertBranchName } from "./branches.js";

export interface RemoteOutcome {
  ok: boolean;
  timedOut: boolean;
  output: string;
}

export interface MeetingOutcome extends RemoteOutcome {
  /** Whether both sides have new commits. `output` then explains how to merge them. */
  diverged: boolean;
}

const LIMIT_MS = 60_000;

/** Runs a git command that uses the network, with a time limit. */
export async function runRemoteGit(folder: string, args: readonly string[]): Promise<RemoteOutcome> {
  const env = { ...process.env, LC_ALL: "C" };
  const { ok, timedOut, stderr } = await runDetachedGit(folder, args, { timeoutMs: LIMIT_MS, env });
  if (timedOut) return { ok, timedOut, output: `Git did not answer within ${LIMIT_MS / 1000} seconds.` };
  return { ok, timedOut, output: ok ? stderr.trim() : explainRemoteFailure(stderr.trim()) };
}

const NO_LOGIN =
  /could not read (?:Username|Password)|terminal prompts disabled|Authentication failed for 'https/i;

export function explainRemoteFailure(stderr: string): string {
  const host = ENDPOINTS.githubHost;
  if (NO_LOGIN.test(stderr)) {
    const connect = "Connect it with `gh auth setup-git`, or point the remote at SSH";
    return `${stderr}\nGit has no login for this HTTPS remote. ${connect} (git@${host}:owner/repo.git).`;
  }
  if (/Permission denied \(publickey\)/i.test(stderr))
    return `${stderr}\nThe remote refused the SSH key. Check it with \`ssh -T git@${host}\`.`;
  return stderr;
}

export function fetchRemote(folder: string): Promise<RemoteOutcome> {
  return runRemoteGit(folder, ["fetch", "--prune"]);
}

/**
 * Fetches, then fast-forwards the branch while holding the folder's lock. The second step has a much longer time limit,
 * because stopping it would leave half of the files changed.
 */
export async function pullRemote(
  folder: string,
  withLock: <T>(step: () => Promise<T>) => Promise<T>,
): Promise<MeetingOutcome> {
  const fetched = await runRemoteGit(folder, ["fetch"]);
  if (!fetched.ok) return { ...fetched, diverged: false };
  const { code, stdout, stderr } = await withLock(async () => {
    const result = await gitRunPastLock(folder, [...FAST_FORWARD, "@{upstream}"], { timeoutMs: LONG_GIT_MS });
    if (result.code !== 0) await undoHalfMove(await topOf(folder), "@{upstream}", result);
    return result;
  });
  const output = `${stdout}${stderr}`.trim();
  const hasParted = code !== 0 && /not possible to fast-forward|diverg/i.test(output);
  if (hasParted && !(await hasReplaced(folder, "@{upstream}"))) return describeDiverged(folder);
  return { ok: code === 0, timedOut: false, output, diverged: false };
}

/**
 * Explains that both sides have new commits, because git's own message names no command that would work here. Pass
 * `upstreamBranch`, a remote and its branch, if the current branch doesn't track that yet.
 */
async function describeDiverged(folder: string, upstreamBranch?: readonly string[]): Promise<MeetingOutcome> {
  const { stdout } = await askRepo(folder, ["symbolic-ref", "-q", "--short", "HEAD"], 5_000);
  // Without an upstream, the command must name the remote and branch.
  const from = upstreamBranch?.map((word) => ` ${shellWord(word)}`).join("") ?? "";
  const command = `git pull --no-rebase --no-edit${from}`;
  const output = `You and others have both committed to ${stdout.trim()}. Type \`${command}\` in the Shell to join them.`;
  return { ok: false, timedOut: false, output, diverged: true };
}

/**
 * Whether the remote's last commit is one that the user has amended or rebased here. Then nobody else has committed,
 * and merging would bring back the old commit.
 */
async function hasReplaced(folder: string, theirs: string): Promise<boolean> {
  const [last, { stdout: branch }] = await Promise.all([
    objectNamed(folder, theirs),
    askRepo(folder, ["symbolic-ref", "-q", "HEAD"], 5_000),
  ]);
  const args = ["log", "-g", "--format=%H", branch.trim(), "--"];
  return last !== null && (await askRepo(folder, args, 10_000)).stdout.split("\n").includes(last);
}

async function topOf(folder: string): Promise<string> {
  return (await gitRead(folder, ["rev-parse", "--show-toplevel"], { check: true })).stdout.replace(/\n$/, "");
}

/**
 * Whether a branch has an upstream with another name, or none. For example, a branch that was created from
 * "origin/main" tracks "main", and a plain push could change the remote's "main".
 */
export async function isOtherBranch(folder: string, branch: string): Promise<boolean> {
  const ref = `refs/heads/${branch}`;
  const { stdout } = await askRepo(folder, ["for-each-ref", "--format=%(upstream:remoteref)", ref], 5_000);
  return stdout.trim() !== ref;
}

/**
 * Pushes the current branch. With `setUpstream`, pushes the branch with that name to a remote branch with the same
 * name, and tracks that.
 */
export async function pushBranch(folder: string, setUpstream?: string): Promise<MeetingOutcome> {
  const upstreamBranch =
    setUpstream === undefined ? undefined : ([await usualRemote(folder), setUpstream] as const);
  const outcome = await runRemoteGit(folder, await pushArguments(folder, upstreamBranch));
  const reason = /^ ! \[rejected\] .*\((fetch first|non-fast-forward)\)$/m.exec(outcome.output)?.[1];
  const theirs = upstreamBranch ? `refs/remotes/${upstreamBranch.join("/")}` : "@{upstream}";
  // If git asks to fetch first, the remote has commits that aren't here yet. Those can only come from somebody else.
  const isOthers = reason === "fetch first" || (!!reason && !(await hasReplaced(folder, theirs)));
  return isOthers ? describeDiverged(folder, upstreamBranch) : { ...outcome, diverged: false };
}

async function pushArguments(
  folder: string,
  upstreamBranch: readonly [remote: string, branch: string] | undefined,
): Promise<string[]> {
  // Override the user's setting. Otherwise git might push more branches, or push to a branch with another name.
  if (!upstreamBranch) return ["-c", "push.default=simple", "push"];
  const [remote, branch] = upstreamBranch;
  await assertBranchName(folder, branch);
  const ref = `refs/heads/${branch}`;
  return ["push", "-u", "--", remote, `${ref}:${ref}`];
}
