import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { isFresh } from "../../lib/fresh.js";
import { errorMessage } from "../../lib/log.js";
import {
  GITHUB_SILENT,
  isGhSignedIn,
  isGitHubSilent,
  isRepoToolInstalled,
} from "../../lib/process/repo-tools.js";
import { runProcess } from "../../lib/process/run-process.js";
import { networkFailure, TRANSFER_LIMIT_MS } from "./clone-git.js";
import { DnaGitError } from "./dna-git-error.js";

export const GH_LOGIN_HINT = "gh auth login";

const VIEW_LIMIT_MS = 20_000;
const KEPT_MS = 300_000;
/** Settings for the git that `gh` starts. Otherwise the user's own settings would apply to the clone. */
const CLONE_SETTINGS = [
  ["core.hooksPath", "/dev/null"],
  ["clone.defaultRemoteName", "origin"],
  ["http.lowSpeedLimit", "1"],
  ["http.lowSpeedTime", "60"],
];

const couldNotAsk = (error: unknown): never => {
  throw new DnaGitError("git-failed", errorMessage(error));
};
export const ghAvailable = (): Promise<boolean> => isRepoToolInstalled("gh").catch(couldNotAsk);
export const ghAuthed = (): Promise<boolean> => isGhSignedIn().catch(couldNotAsk);

export async function ghRepoExists(repo: string): Promise<boolean> {
  if (repo.startsWith("-")) return false;
  const args = ["repo", "view", repo, "--json", "name"];
  const answer = await runProcess("gh", args, { timeoutMs: VIEW_LIMIT_MS });
  return isGitHubSilent(answer) ? couldNotAsk(GITHUB_SILENT) : answer.code === 0;
}

let wasReadyAt = Number.NEGATIVE_INFINITY;

/** Makes `requireGitHub` check the login again. Call this after a failure that an expired login may explain. */
export function forgetGitHubSignIn(): void {
  wasReadyAt = Number.NEGATIVE_INFINITY;
}

/**
 * Throws if `gh` is missing or not signed in. Success counts for a while, because each check starts two programs and
 * one of them asks GitHub.
 */
export async function requireGitHub(now = Date.now()): Promise<void> {
  if (isFresh(wasReadyAt, KEPT_MS, now)) return;
  if (!(await ghAvailable()))
    throw new DnaGitError("no-gh", "GitHub CLI (gh) is not installed. Install it, then run `gh auth login`.");
  if (!(await ghAuthed()))
    throw new DnaGitError(
      "no-auth",
      "Not signed in to GitHub. Run `gh auth login` in a terminal, then retry.",
    );
  wasReadyAt = now;
}

/**
 * Clones into a temporary folder and moves it when it is complete. An incomplete clone in the final folder would be
 * taken for a complete one.
 */
export async function cloneDesignRepo(repo: string | undefined, dir: string): Promise<void> {
  if (!repo || repo.startsWith("-"))
    throw new DnaGitError(
      "git-failed",
      'No DNA source repo is configured. Set dnaRepo to an "owner/name" your GitHub account can push to.',
    );
  const parent = dirname(dir);
  const beside = `${dir}.cloning`;
  await mkdir(parent, { recursive: true, mode: 0o700 });
  await rm(beside, { recursive: true, force: true });
  const run = await runProcess("gh", ["repo", "clone", repo, beside], {
    cwd: parent,
    env: { ...process.env, GIT_TERMINAL_PROMPT: "0", ...settingsInEnvironment() },
    timeoutMs: TRANSFER_LIMIT_MS,
  });
  if (run.code !== 0) {
    await rm(beside, { recursive: true, force: true });
    forgetGitHubSignIn();
    throw cloneFailure(repo, networkFailure({ ...run, stderr: run.stderr.trim() || run.stdout }));
  }
  await moveFolderAside(dir);
  await rename(beside, dir);
}

function settingsInEnvironment(): Record<string, string> {
  const settings = CLONE_SETTINGS.flatMap(([key = "", value = ""], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(CLONE_SETTINGS.length), ...Object.fromEntries(settings) };
}

function cloneFailure(repo: string, text: string): DnaGitError {
  if (!/Could not resolve to a Repository/i.test(text))
    return new DnaGitError("git-failed", `Clone failed: ${text}`);
  return new DnaGitError(
    "no-access",
    `The DNA repo ${repo} was not found on GitHub for your account. Check the organization's DNA connection (the repo as owner/name), or ask for access to it.`,
  );
}

/** Moves an existing folder aside, because the user may need its files. */
async function moveFolderAside(dir: string): Promise<void> {
  const names = await readdir(dir).catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  if (names === null || names.length === 0) return;
  let aside = `${dir}.before`;
  for (let next = 2; await entryExists(aside); next += 1) aside = `${dir}.before-${next}`;
  await rename(dir, aside);
}
