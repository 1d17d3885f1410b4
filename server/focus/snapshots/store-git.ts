import { dirname, join } from "node:path";
import type { AsyncGitOptions } from "../../agents/git/git-call.js";
import { gitApp, gitNew } from "../../agents/git/run-git.js";
import { inspectionEnvironment } from "../../lib/git-environment.js";
import type { ProcessResult } from "../../lib/process/run-process.js";

const DEFAULT_MS = 10_000;

const SETTINGS = [
  // An agent waits for the first snapshot, and `gc` packs it later.
  "core.looseCompression=0",
  // The user's own lists apply even where none of the user's settings do.
  "core.attributesFile=/dev/null",
  "core.excludesFile=/dev/null",
  "advice.addEmbeddedRepo=false",
  // Names such as "git~1" are dangerous on Windows alone.
  ...(process.platform === "win32" ? [] : ["core.protectNTFS=false"]),
].flatMap((setting) => ["-c", setting]);

/** The others work without the folder: what was recorded can be read when the folder is gone. */
const FOLDER_COMMANDS = ["add", "check-ignore", "checkout-index", "ls-files", "update-index"];

/** That of the captures, the one in which the folder as it is now is compared, and that of a restore. */
export const INDEXES = ["index", "index-now", "index-then"] as const;
export type IndexName = (typeof INDEXES)[number];

interface StoreGitOptions extends Omit<AsyncGitOptions, "check" | "env"> {
  index?: IndexName;
}

/** Runs git on the repository in which the states of one working folder are kept. */
export class StoreGit {
  constructor(
    readonly dir: string,
    readonly workdir: string,
  ) {}

  run(args: readonly string[], { index, ...options }: StoreGitOptions = {}): Promise<ProcessResult> {
    const isInFolder = FOLDER_COMMANDS.includes(args[0] ?? "");
    const place = ["--git-dir", this.dir, ...(isInFolder ? ["--work-tree", this.workdir] : [])];
    return gitApp(this.dir, [...SETTINGS, ...place, ...args], {
      timeoutMs: DEFAULT_MS,
      ...options,
      env: { ...environment(), ...(index && { GIT_INDEX_FILE: join(this.dir, index) }) },
    });
  }

  /** For a command without which the work can't go on. Gives its output. */
  async step(name: string, args: readonly string[], options: StoreGitOptions = {}): Promise<string> {
    const result = await this.run(args, options);
    if (result.code !== 0) throw new SnapshotStepError(name, result);
    return result.stdout;
  }

  async init(): Promise<void> {
    // Without a template there are no hooks, whatever the user has set.
    const args = ["init", "--bare", "-q", "--template=", this.dir];
    const result = await gitNew(args, { cwd: dirname(this.dir), env: environment() });
    if (result.code !== 0) throw new SnapshotStepError("init", result);
  }
}

/** Neither the user's settings nor those of whoever started the server may change what is recorded. */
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

/** Its message is the reason that the user reads. */
export class SnapshotError extends Error {}

/** A git command that a snapshot needed and that did not succeed. */
export class SnapshotStepError extends SnapshotError {
  constructor(step: string, { code, stderr, timedOut }: ProcessResult) {
    const [line] = stderr.trim().split("\n");
    super(`snapshot ${step} ${timedOut ? "timed out" : `failed: ${line || `exit ${code}`}`}`);
  }
}
