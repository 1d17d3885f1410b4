import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { type DetachedGitResult, runDetachedGit } from "../../agents/git/detached-git.js";
import { gitApp } from "../../agents/git/run-git.js";
import { withoutRepoSelectors } from "../../lib/git-environment.js";
import type { ProcessResult } from "../../lib/process/run-process.js";
import { untilServerStops } from "../../lib/process/until-server-stops.js";

const AUTHOR = { name: "Plenara", email: "no-reply@plenara.invalid" };
/** Whose name the program's own commits carry. */
export const IDENTITY = {
  GIT_AUTHOR_NAME: AUTHOR.name,
  GIT_AUTHOR_EMAIL: AUTHOR.email,
  GIT_COMMITTER_NAME: AUTHOR.name,
  GIT_COMMITTER_EMAIL: AUTHOR.email,
};

/** What the user has set for repositories of their own would stop commits here. */
export const WITHOUT_USERS_RULES = ["-c", "commit.gpgSign=false", "-c", "core.hooksPath=/dev/null"];

/** Who is signed in to `gh` need not be signed in to git. */
export const AS_GH = ["-c", "credential.helper=", "-c", "credential.helper=!gh auth git-credential"];
/** A line that has gone silent is given up. */
const OVER_THE_NETWORK = ["-c", "http.lowSpeedLimit=1", "-c", "http.lowSpeedTime=60"];

/** Designs have videos, and lines are slow. */
export const TRANSFER_LIMIT_MS = 3_600_000;

export interface CloneGitOptions {
  input?: string;
  /** The path of another index than the clone's own. */
  index?: string;
  env?: Record<string, string>;
  /** False where a failure is an answer. */
  check?: boolean;
  /** "latin1" keeps every byte. */
  encoding?: "utf8" | "latin1";
}

/** Runs git in the clone, whose folder has been found to be trusted. */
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

/** The same for one word or line of output. */
export async function cloneGitLine(
  dir: string,
  args: readonly string[],
  options?: CloneGitOptions,
): Promise<string> {
  return (await cloneGit(dir, args, options)).stdout.trim();
}

/** For commands that talk to the remote. On other hosts than GitHub the user's own sign-in serves. */
export function remoteGit(
  dir: string,
  args: readonly string[],
  { isGitHub = true } = {},
): Promise<DetachedGitResult> {
  const env = { ...process.env, ...IDENTITY };
  const all = [...WITHOUT_USERS_RULES, ...(isGitHub ? AS_GH : []), ...OVER_THE_NETWORK, ...args];
  const run = (signal?: AbortSignal) =>
    runDetachedGit(dir, all, { timeoutMs: TRANSFER_LIMIT_MS, env, signal });
  // What comes in can be had again; what goes out may as well arrive.
  return args[0] === "fetch" ? untilServerStops(undefined, run) : run();
}

export function networkFailure({ timedOut, stderr }: Omit<DetachedGitResult, "ok">): string {
  return timedOut ? "timed out" : stderr.trim() || "git printed nothing";
}

/** Begins the names of what a step needs on the clone's disk, and nobody after it. */
export const WORKSHOP_PREFIX = "plenara-work-";

export async function withWorkshop<T>(dir: string, task: (workshop: string) => Promise<T>): Promise<T> {
  const workshop = join(dir, ".git", WORKSHOP_PREFIX + randomUUID());
  await mkdir(workshop);
  try {
    return await task(workshop);
  } finally {
    await rm(workshop, { recursive: true, force: true });
  }
}
