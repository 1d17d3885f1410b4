import { errorSentence } from "../../kit/error-sentence.js";
import { showToast, takeBackToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { openShell } from "../console/open-shell.js";

/** A refusal by git is an answer, in git's own words. */
interface Outcome {
  ok: boolean;
  output: string;
  note?: string;
  /** Others have committed to the branch too, and the output says how to join both. */
  diverged?: boolean;
}

/** Whatever the panel shows of the folder and its repository. */
export function refreshChanges(sessionId: string): void {
  const { files, git } = pageCache.focus;
  const reads = [git.status, git.changedSince, git.branchChanges, git.branches, files.listDir];
  for (const read of reads) void read.invalidate({ sessionId });
}

/** What belongs to the branch that the folder is on. */
export function refreshBranch(sessionId: string): void {
  const { amendWarning, pr } = pageCache.focus.git;
  for (const read of [amendWarning, pr]) void read.invalidate({ sessionId });
}

/**
 * One step that the user has asked for. Its failure is told wherever the user is by then, and null comes back when there
 * is no answer.
 */
export async function runStep<Answer extends Outcome>(
  sessionId: string,
  label: string,
  step: () => Promise<Answer>,
  refusal = "Git refused.",
): Promise<Answer | null> {
  // Only success makes it untrue: it goes by itself, and another try may fail in another way.
  const key = `failed ${nameOf(sessionId, label)}`;
  try {
    const answer = await step();
    if (answer.ok || answer.diverged) takeBackToast(key);
    if (answer.diverged) tellDiverged(sessionId, answer.output);
    else if (!answer.ok) showToast(`${label} failed: ${answer.output || refusal}`, "error", { key });
    else if (answer.diverged === false) takeBackDiverged(sessionId);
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

/** It names what to type, so it stays, also beside the shell. */
function tellDiverged(sessionId: string, sentence: string): void {
  const options = { sticky: true, key: divergedKey(sessionId) };
  const run = () => {
    openShell(sessionId);
    showToast(sentence, "warn", options);
  };
  showToast(sentence, "warn", { ...options, actions: [{ label: "Open the Shell", run }] });
}

/** Once both are joined. */
export function takeBackDiverged(sessionId: string): void {
  takeBackToast(divergedKey(sessionId));
}

const nameOf = (sessionId: string, label: string) => `git ${sessionId} ${label}`;

/** The same for what nobody may begin again before it is over, as from a panel that was opened anew. */
export function runStepOnce<Answer extends Outcome>(
  ...[sessionId, label, step, refusal]: Parameters<typeof runStep<Answer>>
): Promise<Answer | null> {
  return onceAtATime(nameOf(sessionId, label), () => runStep(sessionId, label, step, refusal));
}

export function useIsRunning(sessionId: string, label: string): boolean {
  return useIsUnderWay(nameOf(sessionId, label));
}
