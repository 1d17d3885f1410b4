import { randomUUID } from "node:crypto";
import { type BackgroundJob, getJob, startJob } from "../../agents/background-jobs.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing">;

interface Work<T> {
  work(report: (line: string) => void): Promise<T>;
  /** Returns the error of a run that failed but still has a result to show. */
  errorOf?(result: T): string | undefined;
}

export interface TrackedRun<T> extends Work<T> {
  type: string;
  title: string;
  input: Record<string, unknown>;
  /** The complete input of the form, so that the user can try again with it. Null if the run has no form. */
  request: object | null;
}

export interface RunStatus {
  status: "running" | "done" | "failed";
  elapsedMs: number;
  /** The last lines that the run reported. */
  progress: string[];
  error?: string;
  result: unknown;
}

const SHOWN_LINES = 3;

/** Starts long work and creates an item for it. A restart forgets the job, but the item keeps the result. */
export async function startTrackedRun<T>(
  ctx: Context,
  run: TrackedRun<T>,
): Promise<{ jobId: string; itemId: string }> {
  const { jobId, itemId } = await beginRun(ctx, run);
  return { jobId, itemId };
}

/** Like `startTrackedRun`, but waits for the result and returns it. Throws if the work fails. */
export async function awaitTrackedRun<T>(
  ctx: Context,
  run: TrackedRun<T>,
): Promise<{ itemId: string; result: T }> {
  const { itemId, end } = await beginRun(ctx, run);
  const { result, error } = await end;
  if (result === undefined) throw new RpcError("INTERNAL_SERVER_ERROR", error ?? RUN_FAILED);
  return { itemId, result };
}

const RUN_FAILED = "The run failed.";

async function beginRun<T>(ctx: Context, { type, title, input, request, ...work }: TrackedRun<T>) {
  const items = await ctx.getCoworkerStore();
  const jobId = randomUUID();
  const { id: itemId } = await items.create({ type, title, input: { ...input, jobId }, request });
  return { jobId, itemId, end: runForItem(ctx, itemId, jobId, work) };
}

/** Does the work of an existing item. Resolves once the result is stored on the item. */
export function runForItem<T>(
  ctx: Context,
  itemId: string,
  jobId: string,
  { work, errorOf }: Work<T>,
): Promise<BackgroundJob<T>> {
  return new Promise((resolve) => {
    const end = async (job: BackgroundJob<T>) => {
      try {
        await keepResult(ctx, itemId, job, errorOf);
      } catch (failed) {
        logFailure("cowork", `could not keep the result of item ${itemId}`, failed);
      }
      resolve(job);
    };
    startJob(work, end, jobId);
  });
}

async function keepResult<T>(
  ctx: Context,
  itemId: string,
  { status, result, error }: BackgroundJob<T>,
  errorOf: Work<T>["errorOf"],
): Promise<void> {
  // If the server is stopping, leave the item as it is, because the work was only interrupted. The next start continues
  // the work, or tells the user to start it again.
  if (ctx.isClosing) return;
  const items = await ctx.getCoworkerStore();
  const failure = status === "failed" ? (error ?? RUN_FAILED) : result && errorOf?.(result);
  const output = result === undefined ? {} : { output: result };
  if (failure) {
    await items.update(itemId, { status: "failed", error: failure, ...output });
    return;
  }
  await items.update(itemId, { status: "done", isUnseen: true, ...output });
  await items.forgetRequest(itemId);
}

/** Returns the status of a run. Throws the message `lost` if this server doesn't know the run. */
export function runStatus(jobId: string, lost: string): RunStatus {
  const job = getJob(jobId);
  if (!job) throw new RpcError("NOT_FOUND", lost);
  const { status, startedAt, finishedAt = Date.now(), progress, error, result = null } = job;
  const lines = progress.slice(-SHOWN_LINES);
  return { status, elapsedMs: finishedAt - startedAt, progress: lines, ...(error && { error }), result };
}
