import { execFile } from "node:child_process";
import { cp, mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

export interface RepoOptions {
  /** Adds a bare repository as `origin`, and pushes `main` to it. */
  origin?: boolean;
  /** The files of the first commit: texts by path. */
  files?: Record<string, string>;
  /** Git commands to run afterwards, such as "branch draft". Words are separated by spaces. */
  run?: readonly (string | readonly string[])[];
  /** The sandbox whose environment to use. Defaults to that of the test. */
  sandbox?: { env: Record<string, string>; tmpDir: string };
  /** The folder for the repository. It must not exist yet. */
  at?: string;
}

/** Creates a repository with one commit on `main`, and returns its folder. */
export async function makeRepo(options: RepoOptions = {}): Promise<string> {
  const env = options.sandbox?.env ?? process.env;
  const parent = await mkdtemp(join(options.sandbox?.tmpDir ?? tmpdir(), "r-"));
  const repo = options.at ?? join(parent, "repo");
  await mkdir(repo, { recursive: true });
  const git = (...args: string[]) => run("git", args, { cwd: repo, env });

  await git("init", "--quiet", "--initial-branch=main");
  for (const [path, text] of Object.entries(options.files ?? { "README.md": "A repository.\n" })) {
    await mkdir(dirname(join(repo, path)), { recursive: true });
    await writeFile(join(repo, path), text);
  }
  await git("add", "--all", "--force");
  await git("commit", "--quiet", "--allow-empty", "--message=Start");
  if (options.origin) {
    const origin = join(parent, "origin.git");
    // Copying the folder gives a complete clone, and needs no process.
    await cp(join(repo, ".git"), origin, { recursive: true });
    await run("git", ["--git-dir", origin, "config", "core.bare", "true"], { env });
    await git("remote", "add", "origin", origin);
    await git("fetch", "--quiet", "origin");
    await git("branch", "--quiet", "--set-upstream-to=origin/main", "main");
  }
  for (const command of options.run ?? []) {
    await git(...(typeof command === "string" ? command.split(" ").filter(Boolean) : command));
  }
  return repo;
}

/** Runs git in a folder, and returns its output without the last line break. */
export async function git(folder: string, ...args: string[]): Promise<string> {
  const { stdout } = await run("git", args, { cwd: folder, maxBuffer: 64 * 1024 * 1024 });
  return stdout.replace(/\n$/, "");
}
