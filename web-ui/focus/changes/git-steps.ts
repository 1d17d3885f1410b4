import { errorSentence } from "../../kit/error-sentence.js";
import { showToast, takeBackToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/** A refusal by git is an answer, in git's own words. */
interface Outcome {
  ok: boolean;
  output: string;
  note?: string;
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
    if (answer.ok) takeBackToast(key);
    else showToast(`${label} failed: ${answer.output || refusal}`, "error", { key });
    if (answer.note) showToast(answer.note, "warn");
    return answer;
  } catch (error) {
    showToast(`${label} failed: ${errorSentence(error)}`, "error", { key });
    return null;
  } finally {
    refreshChanges(sessionId);
  }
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
