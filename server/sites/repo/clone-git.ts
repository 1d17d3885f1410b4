import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { type DetachedGitResult, runDetachedGit } from "../../agents/git/detached-git.js";
import { gitApp } from "../../agents/git/run-git.js";
import { withoutRepoSelectors } from "../../lib/git-environment.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";

const AUTHOR = { name: "Plenara", email: "no-reply@plenara.invalid" };
/** The author of the program's own commits. */
export const IDENTITY = {
  GIT_AUTHOR_NAME: AUTHOR.name,
  GIT_AUTHOR_EMAIL: AUTHOR.email,
  GIT_COMMITTER_NAME: AUTHOR.name,
  GIT_COMMITTER_EMAIL: AUTHOR.email,
};

/** Turns off signing and hooks, because the user's settings for them could make commits fail here. */
export const WITHOUT_USERS_RULES = ["-c", "commit.gpgSign=false", "-c", "core.hooksPath=/dev/null"];

/** Signs in with `gh`, because the user may be signed in there but not in git. */
export const AS_GH = ["-c", "credential.helper=", "-c", "credential.helper=!gh auth git-credential"];
/** Gives up if a connection has been silent for a minute. */
const OVER_THE_NETWORK = ["-c", "http.lowSpeedLimit=1", "-c", "http.lowSpeedTime=60"];

/** Long, because designs contain videos and connections may be slow. */
export const TRANSFER_LIMIT_MS = 3_600_000;

export interface CloneGitOptions {
  input?: string;
  /** The path of an index file to use instead of the clone's own. */
  index?: string;
  env?: Record<string, string>;
  /** Whether to throw if git fails. Defaults to yes. */
  check?: boolean;
  /** "latin1" also keeps bytes that aren't valid UTF-8. */
  encoding?: "utf8" | "latin1";
}

/** Runs git in the clone. The caller must have checked that its folder is trusted. */
export function cloneGit(
  dir: string,
  args: readonly string[],
  { index, env, check = true, ...options }: CloneGitOptions = {},
): Promise<ProcessResult> {
  return gitApp(dir, [...WITHOUT_USERS_RULES, "--literal-pathspecs", ...args], {
    ...options,
    check,
    timeoutMs: TRANSFER_LIMIT_MS,
    env: {
      ...withoutRepoSelectors(process.env),
      ...IDENTITY,
      ...env,
      ...(index && { GIT_INDEX_FILE: index }),
    },
  });
}

/** Like `cloneGit`, but returns only the output. For commands that print a single word or line. */
export async function cloneGitLine(
  dir: string,
  args: readonly string[],
  options?: CloneGitOptions,
): Promise<string> {
  return (await cloneGit(dir, args, options)).stdout.trim();
}

/**
 * Runs a git command that talks to the remote. Signs in to GitHub with the login of `gh`, and to other hosts with the
 * user's own login for git.
 */
export function remoteGit(
  dir: string,
  args: readonly string[],
  { isGitHub = true } = {},
): Promise<DetachedGitResult> {
  const env = { ...process.env, ...IDENTITY };
  const all = [...WITHOUT_USERS_RULES, ...(isGitHub ? AS_GH : []), ...OVER_THE_NETWORK, ...args];
  const run = (signal?: AbortSignal) =>
    runDetachedGit(dir, all, { timeoutMs: TRANSFER_LIMIT_MS, env, signal });
  // When the server stops, stop a fetch too, because it can be repeated. Let a push finish.
  return args[0] === "fetch" ? untilServerStops(undefined, run) : run();
}

export function networkFailure({ timedOut, stderr }: Omit<DetachedGitResult, "ok">): string {
  return timedOut ? "timed out" : stderr.trim() || "git printed nothing";
}

/** The prefix of the temporary folders in the clone. `repairClone` deletes those that a killed server has left. */
export const TEMP_PREFIX = "plenara-work-";

export async function withTempFolder<T>(dir: string, task: (tempFolder: string) => Promise<T>): Promise<T> {
  const tempFolder = join(dir, ".git", TEMP_PREFIX + randomUUID());
  await mkdir(tempFolder);
  try {
    return await task(tempFolder);
  } finally {
    await rm(tempFolder, { recursive: true, force: true });
  }
}
