import { type ProcessResult, runProcess } from "./run-process.js";

/** The command-line tools of GitHub and GitLab, which use the user's own sign-in. */
export type RepoTool = "gh" | "glab";

const VERSION_LIMIT_MS = 10_000;
const SIGN_IN_LIMIT_MS = 15_000;

/** Throws if the tool doesn't answer in time, because it may be installed all the same. */
export function isRepoToolInstalled(tool: RepoTool): Promise<boolean> {
  return succeeds(tool, ["--version"], VERSION_LIMIT_MS);
}

/**
 * Throws if GitHub doesn't answer. `gh auth status` then calls a valid sign-in invalid, so we check with a second
 * command.
 */
export async function isGhSignedIn(program = "gh", timeoutMs = SIGN_IN_LIMIT_MS): Promise<boolean> {
  if (await succeeds(program, ["auth", "status"], timeoutMs)) return true;
  const answer = await runProcess(program, ["api", "user", "--silent"], { timeoutMs });
  if (isGitHubSilent(answer)) throw new Error(GITHUB_SILENT);
  return answer.code === 0;
}

export const GITHUB_SILENT = "GitHub did not answer.";
const SILENCE =
  /error connecting to|check your internet connection|dial tcp|x509:|timed? ?out|\bHTTP 5\d\d\b/i;

/** Whether `gh` failed without getting an answer from GitHub. */
export function isGitHubSilent({ code, timedOut, stderr }: ProcessResult): boolean {
  return timedOut || (code !== 0 && SILENCE.test(stderr));
}

async function succeeds(program: string, args: readonly string[], timeoutMs: number): Promise<boolean> {
  const { code, timedOut } = await runProcess(program, args, { timeoutMs });
  if (timedOut) throw new Error(`${program} did not answer.`);
  return code === 0;
}
