import { runProcess } from "./run-process.js";

/** The command-line tools of the services that keep repositories, with the user's own sign-in. */
export type RepoTool = "gh" | "glab";

const VERSION_LIMIT_MS = 10_000;
const SIGN_IN_LIMIT_MS = 15_000;

/** Fails when the tool is there and says nothing: then nobody knows. */
export function isRepoToolInstalled(tool: RepoTool): Promise<boolean> {
  return succeeds(tool, ["--version"], VERSION_LIMIT_MS);
}

export function isGhSignedIn(program = "gh", timeoutMs = SIGN_IN_LIMIT_MS): Promise<boolean> {
  return succeeds(program, ["auth", "status"], timeoutMs);
}

async function succeeds(program: string, args: readonly string[], timeoutMs: number): Promise<boolean> {
  const { code, timedOut } = await runProcess(program, args, { timeoutMs });
  if (timedOut) throw new Error(`${program} did not answer.`);
  return code === 0;
}
