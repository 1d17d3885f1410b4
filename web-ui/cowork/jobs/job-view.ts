import { errorSentence } from "../../kit/error-sentence.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { refusalCode } from "../../shell/refusal.js";

/** The server's report on a run. */
export interface JobReply {
  status: "running" | "done" | "failed";
  elapsedMs: number;
  progress: readonly string[];
  error?: string | undefined;
}

/** The query that polls a run. */
export interface LiveJob {
  data: JobReply | undefined;
  error: unknown;
}

export interface JobView {
  isRunning: boolean;
  /** The error if the server no longer knows a run that has no result yet. Null otherwise. */
  lost: string | null;
  problem: string | null;
}

const POLL_MS = 2_000;

/** Returns what a run was started with. Empty if the item has no readable request. */
export function requestOf(item: CoworkItem): RunRequest {
  return item.kind === "tracked-run" ? item.input : {};
}

type RunRequest = Extract<CoworkItem, { kind: "tracked-run" }>["input"];

/**
 * Returns the id by which a run can be polled. Undefined once the run has ended, because the item then has the result.
 */
export function liveJobId(item: CoworkItem): string | undefined {
  return item.status === "working" ? requestOf(item).jobId : undefined;
}

interface JobQueryState {
  state: { data?: JobReply | undefined; error: unknown };
}

/**
 * Keeps polling if the server doesn't respond, because the run may continue. Stops if the server doesn't know the run.
 */
export const jobPolling = {
  retry: false,
  refetchInterval: ({ state: { data, error } }: JobQueryState) =>
    refusalCode(error) === "NOT_FOUND" || (data && data.status !== "running") ? false : POLL_MS,
};

export function jobViewOf(item: CoworkItem, { data, error }: LiveJob): JobView {
  const isWorking = item.status === "working";
  const lost = isWorking && refusalCode(error) === "NOT_FOUND" ? errorSentence(error) : null;
  return {
    isRunning: lost === null && (data ? data.status === "running" : isWorking),
    lost,
    problem: item.error ?? data?.error ?? null,
  };
}
