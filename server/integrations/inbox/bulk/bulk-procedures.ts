/*
 * Starts bulk drafts as background jobs and reports on them. A start claims the threads that no
 * other run is answering, passes them to runBulkDraft() inside a job, and returns the job's id
 * without waiting for the end. Callers then ask for the status by that id. The claims and the
 * known runs are kept in this module's memory.
 */
import type { BulkDraftItem, BulkDraftRequest, BulkDraftStatus } from "../../../../common/mail/bulk-draft.js";
import { type BackgroundJob, getJob, startJob } from "../../../agents/background-jobs.js";
import type { AgentsContext } from "../../../agents/context.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { gmailAnswer } from "../../gmail/gmail-errors.js";
import { getMailProvider } from "../../mail/mail-provider.js";
import { runBulkDraft } from "./run-bulk-draft.js";

type Outcome = { items: BulkDraftItem[] };

/** The background jobs that are bulk drafts. Only their status can be requested here. */
const runs = new WeakMap<BackgroundJob, BackgroundJob<Outcome>>();
/** The threads that running bulk drafts are answering, because two runs must not answer the same thread. */
const threadsUnderWay = new Set<string>();

export async function startBulkDraft(
  ctx: AgentsContext,
  request: BulkDraftRequest,
): Promise<{ jobId: string }> {
  const provider = getMailProvider(ctx.config);
  // Comes before the claim, so that a failure here leaves no thread blocked.
  const accountEmail = await gmailAnswer(provider.accountEmail());
  const chosen = [...new Set(request.threadIds)];
  // No await may come between this check and the claim below, or two requests could both take a
  // thread.
  const threadIds = chosen.filter((id) => !threadsUnderWay.has(id));
  for (const id of threadIds) threadsUnderWay.add(id);
  const job = startJob(async (report) => {
    try {
      if (threadIds.length === 0) return outcomeOf(chosen, []);
      const run = {
        ctx,
        provider,
        accountEmail: accountEmail.toLowerCase(),
        projects: await ctx.registry.listWithSlugs(),
        report,
      };
      return outcomeOf(chosen, (await runBulkDraft(run, { ...request, threadIds })).items);
    } finally {
      // Also runs after a failure. Otherwise these threads would count as taken until the process
      // restarts.
      for (const id of threadIds) threadsUnderWay.delete(id);
    }
  });
  runs.set(job, job);
  return { jobId: job.id };
}

function outcomeOf(chosen: readonly string[], items: readonly BulkDraftItem[]): Outcome {
  // If a and b were chosen but b was taken, a gets its item from the run and b the skipped one, in
  // the order chosen.
  const worked = new Map(items.map((item) => [item.threadId, item]));
  return {
    items: chosen.map(
      (threadId) => worked.get(threadId) ?? { threadId, subject: "", skipped: "Already in a running batch" },
    ),
  };
}

export function bulkDraftStatus({ jobId }: { jobId: string }): BulkDraftStatus {
  const job = getJob(jobId);
  const run = job && runs.get(job);
  if (!run) throw new RpcError("NOT_FOUND", "That batch is no longer known.");
  const { status, progress, result, error } = run;
  return { status, progress, result, error };
}
