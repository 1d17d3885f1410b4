/*
 * Has the server rebuild the public gallery, and tells the user the outcome in a sticky toast.
 * Failures of the call are caught and shown here, so callers don't report them again.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/**
 * Links the running task to useIsRegenerating, so both must use this same value. It is also the
 * key of the error toast.
 */
const NAME = "regenerate showcase";

export const useIsRegenerating = () => useIsUnderWay(NAME);

/** Creates the public gallery again, and reports the result. */
export function regenerateShowcase(): Promise<unknown> {
  return runOnceAtATime(NAME, async () => {
    try {
      const answer = await server.board.regenerateShowcase.mutate(undefined, longCall);
      // Thrown so that an error inside the answer is reported by the same catch as a failed call.
      if ("error" in answer) throw new Error(answer.error);
      const { url } = answer;
      const open = { label: "Open", run: () => void openExternalLink(url) };
      showToast(`Showcase updated: ${url}`, "success", { sticky: true, actions: [open] });
    } catch (error) {
      showToast(`Showcase regenerate failed: ${errorSentence(error)}`, "error", { sticky: true, key: NAME });
    }
  });
}
