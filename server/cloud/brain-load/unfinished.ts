import { errorMessage, log, logWarning } from "../../lib/log.js";
import { isPermanentRefusal } from "../../store/cloud/cloud-error.js";
import type { BrainLoadClient } from "./brain-load-client.js";
import { readUnfinished, removeUnfinished, type UnfinishedRun } from "./state.js";

const TAG = "brain-load";

/** Reports the end of earlier runs again, if the team cloud hasn't received it. */
export async function sendUnfinishedFinishes(
  client: Pick<BrainLoadClient, "finishRun">,
  clientSlug: string,
  cloud?: string,
): Promise<void> {
  let unfinished: UnfinishedRun[];
  try {
    unfinished = await readUnfinished(clientSlug);
  } catch (error) {
    const reason = errorMessage(error);
    logWarning(TAG, `${clientSlug}: unfinished.json cannot be read, its finishes are not sent: ${reason}`);
    return;
  }
  for (const { runId, status, counts, cloud: own } of unfinished) {
    // Keep reports for another organization's cloud. This cloud would refuse them, because it doesn't know the runs,
    // and we would then delete the reports.
    if (cloud && own && own !== cloud) continue;
    try {
      await client.finishRun(clientSlug, runId, status, counts);
      log(TAG, `${clientSlug}: run ${runId} ended as ${status}, sent again after it did not reach the brain`);
    } catch (error) {
      if (!isPermanentRefusal(error)) {
        const reason = errorMessage(error);
        logWarning(TAG, `${clientSlug}: the finish of run ${runId} did not reach the brain again: ${reason}`);
        continue;
      }
    }
    await removeUnfinished(clientSlug, runId);
  }
}
