import type { PushResult } from "../../../common/completion/results.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { errorMessage } from "../../lib/log.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { FoundBase } from "./find-base.js";
import { isBranchName } from "./refs.js";
import { runDetachedGit } from "./run-git.js";

const PUSH_MS = 60_000;
const MAX_ERROR_CHARACTERS = 400;

const DENIED = [
  "pre-receive hook declined",
  "protected branch",
  "gh006",
  "permission to",
  "permission denied",
  "authentication failed",
  "not authorized",
];

/** Of two pushes of one branch at the same moment, the server would refuse one for no reason of the user's. */
const pushes = new KeyedQueue();

/** Pushes a branch to where its base is pushed. */
export function pushBeside(repo: string, branch: string, base: FoundBase | null): Promise<PushResult> {
  const { pushRemote = null, undecided = null } = base ?? {};
  // Any of them may be a customer's, or deploy what it gets.
  if (undecided) return Promise.resolve({ state: "failed", branch, error: undecided });
  return pushBranch(repo, branch, pushRemote);
}

/** Pushes a branch under its own name. Never forces anything. */
export async function pushBranch(repo: string, branch: string, remote: string | null): Promise<PushResult> {
  if (remote === null) return { state: "noRemote", branch };
  if (!isBranchName(branch)) {
    return { state: "failed", branch, error: cut(`'${branch}' is not a valid branch name.`) };
  }
  const ref = `refs/heads/${branch}`;
  const args = ["push", "--end-of-options", remote, `${ref}:${ref}`];
  try {
    const { ok, timedOut, stderr } = await pushes.run(`${repo}\0${branch}`, () =>
      runDetachedGit(repo, args, { timeoutMs: PUSH_MS }),
    );
    if (ok) return { state: /everything up-to-date/i.test(stderr) ? "upToDate" : "pushed", branch };
    const error = stderr || (timedOut ? "The push timed out." : "");
    return { state: classifyPushFailure(stderr), branch, error: cut(error) };
  } catch (error) {
    if (!(error instanceof FolderNotTrustedError)) throw error;
    return { state: "failed", branch, error: cut(errorMessage(error)) };
  }
}

/** Sorts a refusal by what helps against it: a right, a pull, or a look at the message. */
export function classifyPushFailure(stderr: string): "denied" | "rejected" | "failed" {
  const text = stderr.toLowerCase();
  if (DENIED.some((words) => text.includes(words))) return "denied";
  const isBehind = text.includes("non-fast-forward") || text.includes("fetch first");
  return isBehind || (text.includes("[rejected]") && !text.includes("hook")) ? "rejected" : "failed";
}

function cut(text: string): string {
  return text.slice(0, MAX_ERROR_CHARACTERS);
}
