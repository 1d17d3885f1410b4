import { randomUUID } from "node:crypto";
import { getJob, startJob } from "../../agents/background-jobs.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing">;

export interface TrackedRun<T> {
  type: string;
  title: string;
  input: Record<string, unknown>;
  work(report: (line: string) => void): Promise<T>;
  /** The sentence of a run that failed and still has something to show. */
  errorOf?(result: T): string | undefined;
}

export interface RunStatus {
  status: "running" | "done" | "failed";
  elapsedMs: number;
  /** The last lines that the run said. */
  progress: string[];
  error?: string;
  result: unknown;
}

const SHOWN_LINES = 3;

/** Starts long work that its item outlives: the job is forgotten by a restart, the item keeps the result. */
export async function startTrackedRun<T>(
  ctx: Context,
  { type, title, input, work, errorOf }: TrackedRun<T>,
): Promise<{ jobId: string; itemId: string }> {
  const items = await ctx.getCoworkerStore();
  const jobId = randomUUID();
  const { id: itemId } = await items.create({ type, title, input: { ...input, jobId } });
  startJob(
    work,
    async ({ status, result, error }) => {
      // What the end of the server has cut off did not fail: the item's view says what happened.
      if (ctx.isClosing) return;
      const failure = status === "failed" ? (error ?? "The run failed.") : result && errorOf?.(result);
      const output = result === undefined ? {} : { output: result };
      try {
        await items.update(
          itemId,
          failure
            ? { status: "failed", error: failure, ...output }
            : { status: "done", isUnseen: true, ...output },
        );
      } catch (failed) {
        logFailure("cowork", `could not keep the result of "${title}"`, failed);
      }
    },
    jobId,
  );
  return { jobId, itemId };
}

/** `lost` is the sentence for a run that this server doesn't know. */
export function runStatus(jobId: string, lost: string): RunStatus {
  const job = getJob(jobId);
  if (!job) throw new RpcError("NOT_FOUND", lost);
  const { status, startedAt, finishedAt = Date.now(), progress, error, result = null } = job;
  const lines = progress.slice(-SHOWN_LINES);
  return { status, elapsedMs: finishedAt - startedAt, progress: lines, ...(error && { error }), result };
}
