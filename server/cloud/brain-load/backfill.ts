import type { BrainLoadItemLine } from "../../../common/records/brain-load.js";
import { errorMessage } from "../../lib/log.js";
import { isPermanentRefusal, isRefusal } from "../../store/cloud/cloud-error.js";
import type { BackfillLine, BrainLoadClient } from "./brain-load-client.js";
import { linesOfRun, runsWithLines } from "./item-lines.js";
import { mailUrl } from "./sources/mail-source.js";
import { addLogSent, readLogSent } from "./state.js";

const MAX_SOURCES = 200;
const MAX_RESULTS = 1_000;

/**
 * Runs whose results the team cloud has refused. They aren't sent again until the app restarts or the user signs out.
 */
const refused = new Set<string>();

export const forgetRefusedRuns = (): void => refused.clear();

/** Reports to the brain's log which facts past runs found that didn't become entries. */
export async function backfillPastRuns(
  client: Pick<BrainLoadClient, "backfillRun" | "address">,
  clientSlug: string,
): Promise<void> {
  const sent = new Set(await readLogSent(clientSlug));
  const errors: unknown[] = [];
  for (const runId of await runsWithLines(clientSlug)) {
    if (sent.has(runId) || refused.has(runId)) continue;
    try {
      const lines = await linesOfRun(clientSlug, runId);
      // Skip runs for another organization, because their lines name mails and documents that this one must not see.
      if (lines.some(({ cloud }) => cloud && cloud !== client.address)) continue;
      for (const batch of backfillBatches(lines)) {
        // Stop here, because this team cloud keeps no log of the brain.
        if (!(await client.backfillRun(clientSlug, runId, batch))) return;
      }
      await addLogSent(clientSlug, runId);
    } catch (error) {
      // The team cloud doesn't know this run, or the run hasn't ended yet. A later call tries again.
      if (isRefusal(error, 404, 409)) continue;
      if (isPermanentRefusal(error)) refused.add(runId);
      errors.push(error);
    }
  }
  if (errors.length === 0) return;
  throw new Error(`${errors.length} not sent, the last one because: ${errorMessage(errors.at(-1))}`);
}

/** Groups the results into requests. Leaves out facts that became entries, because the brain already knows those. */
export function backfillBatches(lines: readonly BrainLoadItemLine[]): BackfillLine[][] {
  const batches: BackfillLine[][] = [];
  let results = 0;
  for (const { key, title, kind, entries } of lines) {
    const reported = entries
      .filter(({ outcome }) => outcome === "NOOP" || outcome.startsWith("dropped:"))
      .map(({ outcome }) => ({ outcome }));
    if (reported.length === 0) continue;
    const messageId = /^gmail:(<.+>)$/.exec(key)?.[1];
    const source = { key, title, ...(kind && { kind }), ...(messageId && { url: mailUrl(messageId) }) };
    let batch = batches.at(-1);
    if (!batch || batch.length >= MAX_SOURCES || results + reported.length > MAX_RESULTS) {
      batch = [];
      batches.push(batch);
      results = 0;
    }
    batch.push({ sourceKey: key, results: reported, source });
    results += reported.length;
  }
  return batches;
}
