import { errorSentence } from "../../kit/error-sentence.js";
import { queryClient } from "../../kit/rpc.js";
import { isServerRefusal } from "../../kit/rpc-links.js";
import { pageCache } from "../../shell/page-cache.js";
import { refusalCode } from "../../shell/refusal.js";

/**
 * Updates all views of the brain after a change. Doesn't check again who may see the brain log: if the cloud didn't
 * answer, the log would disappear in the middle of a removal whose result isn't known.
 */
export async function invalidateBrainViews({ isErased = false } = {}): Promise<void> {
  // Also delete unused responses from the cache, because an erased text must not appear again.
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

/** Whether a failed change may have been made anyway. */
export function isOutcomeUnknown(error: unknown): boolean {
  return !isServerRefusal(error) || refusalCode(error) === "BAD_GATEWAY";
}

export function mutationErrorText(error: unknown): string {
  return isServerRefusal(error)
    ? errorSentence(error)
    : "The app did not answer. Look at the log, and then try again if the change is not there.";
}
