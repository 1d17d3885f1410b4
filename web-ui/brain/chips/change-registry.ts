import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";

/**
 * Makes a change, then reloads everything that shows chips. It also reloads after a failure, because only the response
 * may have been lost. Returns false if the change failed, and shows the error.
 */
export async function changeRegistry(change: () => Promise<unknown>, done?: string): Promise<boolean> {
  let isDone = true;
  try {
    await change();
    if (done) showToast(done, "success");
  } catch (error) {
    isDone = false;
    showToast(errorSentence(error, "That did not stick."), "error");
  }
  await refreshRegistry();
  return isDone;
}

export async function refreshRegistry(): Promise<void> {
  const { submissions, library, catalog, shareRequests } = pageCache.capabilities;
  await Promise.all([submissions, library, catalog, shareRequests].map((shown) => shown.invalidate()));
}
