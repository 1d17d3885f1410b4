import { errorSentence } from "../../kit/error-sentence.js";
import { queryClient } from "../../kit/rpc.js";
import { isServerRefusal } from "../../kit/rpc-links.js";
import { pageCache } from "../../shell/page-cache.js";
import { refusalCode } from "../../shell/refusal.js";

/**
 * After a change of the brain. Who may see its log is not asked anew: a silent cloud would take the log away in the middle
 * of a removal whose outcome nobody knows.
 */
export async function invalidateBrainViews({ isErased = false } = {}): Promise<void> {
  // An erased text must not come back from an answer that nobody looks at.
  if (isErased)
    queryClient.removeQueries({ type: "inactive", predicate: ({ queryKey }) => isOfBrain(queryKey) });
  const { brainLog, brain, brainLoad } = pageCache;
  await Promise.all([
    brainLog.entries.invalidate(),
    brainLog.entry.invalidate(),
    brainLog.events.invalidate(),
    brainLog.allowedFacts.invalidate(),
    brainLog.similar.invalidate(),
    brainLog.sources.invalidate(),
    brain.entries.invalidate(),
    brain.projects.invalidate(),
    brainLoad.runDetail.invalidate(),
  ]);
}

const BRAIN_ROUTERS: readonly unknown[] = ["brain", "brainLog", "brainLoad", "memory"];

function isOfBrain([path]: readonly unknown[]): boolean {
  return Array.isArray(path) && BRAIN_ROUTERS.includes(path[0]) && path[1] !== "access";
}

/** Whether the change may have been carried out all the same. */
export function isOutcomeUnknown(error: unknown): boolean {
  return !isServerRefusal(error) || refusalCode(error) === "BAD_GATEWAY";
}

export function mutationErrorText(error: unknown): string {
  return isServerRefusal(error)
    ? errorSentence(error)
    : "The app did not answer. Look at the log, and then try again if the change is not there.";
}
