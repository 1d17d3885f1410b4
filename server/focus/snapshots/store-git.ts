import { dirname, join } from "node:path";
import type { AsyncGitOptions } from "../../agents/git/git-call.js";
import { gitApp, gitNew } from "../../agents/git/run-git.js";
import { inspectionEnvironment } from "../../lib/git-environment.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

const DEFAULT_MS = 10_000;

const SETTINGS = [
  // Don't compress objects, because an agent waits for the first snapshot. `gc` compresses them later.
  "core.looseCompression=0",
  // Don't use the user's attributes and ignore files. Git reads them from their default paths, even without the user's
  // settings.
  "core.attributesFile=/dev/null",
  "core.excludesFile=/dev/null",
  "advice.addEmbeddedRepo=false",
  // Allow names like "git~1", which are only dangerous on Windows.
  ...(process.platform === "win32" ? [] : ["core.protectNTFS=false"]),
].flatMap((setting) => ["-c", setting]);

/** Only these commands need the working folder. The others work even if it no longer exists. */
const FOLDER_COMMANDS = ["add", "check-ignore", "checkout-index", "ls-files", "update-index"];

/** The indexes for captures, for comparing with the current folder, and for restores. */
export const INDEXES = ["index", "index-now", "index-then"] as const;
export type IndexName = (typeof INDEXES)[number];

interface StoreGitOptions extends Omit<AsyncGitOptions, "check" | "env"> {
  index?: IndexName;
  /** More settings for git, such as "core.bigFileThreshold=0". */
  settings?: readonly string[];
}

/** Runs git in the repository with the snapshots of one working folder. */
export class StoreGit {
  constructor(
    readonly dir: string,
    readonly workdir: string,
  ) {}

  run(
    args: readonly string[],
    { index, settings = [], ...options }: StoreGitOptions = {},
  ): Promise<ProcessResult> {
    const isInFolder = FOLDER_COMMANDS.includes(args[0] ?? "");
    const folders = ["--git-dir", this.dir, ...(isInFolder ? ["--work-tree", this.workdir] : [])];
    const more = settings.flatMap((setting) => ["-c", setting]);
    return gitApp(this.dir, [...SETTINGS, ...more, ...folders, ...args], {
      timeoutMs: DEFAULT_MS,
      ...options,
      env: { ...environment(), ...(index && { GIT_INDEX_FILE: join(this.dir, index) }) },
    });
  }

  /** Returns the command's output. Throws if it fails. */
  async step(name: string, args: readonly string[], options: StoreGitOptions = {}): Promise<string> {
    const result = await this.run(args, options);
    if (result.code !== 0) throw new SnapshotStepError(name, result);
    return result.stdout;
  }

  async init(): Promise<void> {
    // An empty template means that there are no hooks, whatever the user's settings are.
    const args = ["init", "--bare", "-q", "--template=", this.dir];
    const result = await gitNew(args, { cwd: dirname(this.dir), env: environment() });
    if (result.code !== 0) throw new SnapshotStepError("init", result);
  }
}

/**
 * Returns the environment for git. Neither the user's git settings nor the server's own environment may affect the
 * snapshots.
 */
function environment(): NodeJS.ProcessEnv {
  const email = "focus@snapshots.invalid";
  return {
    ...inspectionEnvironment(),
    GIT_CONFIG_GLOBAL: "/dev/null",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_AUTHOR_NAME: "Voxbury Focus",
    GIT_AUTHOR_EMAIL: email,
    GIT_COMMITTER_NAME: "Voxbury Focus",
    GIT_COMMITTER_EMAIL: email,
  };
}

/** An error whose message is shown to the user. */
export class SnapshotError extends Error {}

/** A git command for a snapshot has failed. */
export class SnapshotStepError extends SnapshotError {
  constructor(step: string, { code, stderr, timedOut }: ProcessResult) {
    const [line] = stderr.trim().split("\n");
    super(`snapshot ${step} ${timedOut ? "timed out" : `failed: ${line || `exit ${code}`}`}`);
  }
}
