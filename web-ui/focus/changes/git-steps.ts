import { errorSentence } from "../../kit/error-sentence.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { openShell } from "../console/open-shell.js";

/** The result of a git command. If git refuses, `output` has git's own message. */
interface Outcome {
  ok: boolean;
  output: string;
  note?: string;
  /** Whether the branch has new commits both here and on the remote. `output` then explains how to merge them. */
  diverged?: boolean;
}

/** Reloads the changes, the branches and the file tree. */
export function refreshChanges(sessionId: string): void {
  const { files, git } = pageCache.focus;
  const reads = [git.status, git.changedSince, git.branchChanges, git.branches, files.listDir];
  for (const read of reads) void read.invalidate({ sessionId });
}

/** Reloads what depends on the folder's current branch. */
export function refreshBranch(sessionId: string): void {
  const { amendWarning, pr } = pageCache.focus.git;
  for (const read of [amendWarning, pr]) void read.invalidate({ sessionId });
}

/**
 * Runs a git step and reloads the changes. Errors are shown in a notice, because the user may have left the panel by
 * then. Returns null if the call fails.
 */
export async function runStep<Answer extends Outcome>(
  sessionId: string,
  label: string,
  step: () => Promise<Answer>,
  refusal = "Git refused.",
): Promise<Answer | null> {
  // Must differ from the name in `runStepOnce`, otherwise `runOnceAtATime` would remove the notice as soon as the user
  // tries again.
  const key = `failed ${nameOf(sessionId, label)}`;
  try {
    const answer = await step();
    if (answer.ok || answer.diverged) withdrawToast(key);
    if (answer.diverged) showDiverged(sessionId, answer.output);
    else if (!answer.ok) showToast(`${label} failed: ${answer.output || refusal}`, "error", { key });
    else if (answer.diverged === false) withdrawDivergedNotice(sessionId);
    if (answer.note) showToast(answer.note, "warn");
    return answer;
  } catch (error) {
    showToast(`${label} failed: ${errorSentence(error)}`, "error", { key });
    return null;
  } finally {
    refreshChanges(sessionId);
  }
}

const divergedKey = (sessionId: string) => `diverged ${sessionId}`;

/**
 * Shows how to merge the local and remote commits of a branch. The notice stays even while the shell is open, because
 * it says what to type there.
 */
function showDiverged(sessionId: string, sentence: string): void {
  const options = { sticky: true, key: divergedKey(sessionId) };
  const run = () => {
    openShell(sessionId);
    showToast(sentence, "warn", options);
  };
  showToast(sentence, "warn", { ...options, actions: [{ label: "Open the Shell", run }] });
}

/** Removes the notice that the branch has diverged. Call this once that is no longer the case. */
export function withdrawDivergedNotice(sessionId: string): void {
  withdrawToast(divergedKey(sessionId));
}

const nameOf = (sessionId: string, label: string) => `git ${sessionId} ${label}`;

/**
 * Like `runStep`, but returns null if the step is still running. The user may have reopened the panel and clicked
 * again.
 */
export function runStepOnce<Answer extends Outcome>(
  ...[sessionId, label, step, refusal]: Parameters<typeof runStep<Answer>>
): Promise<Answer | null> {
  return runOnceAtATime(nameOf(sessionId, label), () => runStep(sessionId, label, step, refusal));
}

export function useIsRunning(sessionId: string, label: string): boolean {
  return useIsUnderWay(nameOf(sessionId, label));
}
