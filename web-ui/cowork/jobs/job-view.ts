import { errorSentence } from "../../kit/error-sentence.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { refusalCode } from "../../shell/refusal.js";

/** What the server says of a run that it has under way. */
export interface JobReply {
  status: "running" | "done" | "failed";
  elapsedMs: number;
  progress: readonly string[];
  error?: string | undefined;
}

/** The query that follows a run. */
export interface LiveJob {
  data: JobReply | undefined;
  error: unknown;
}

export interface JobView {
  isRunning: boolean;
  /** The server knows nothing of a run that never ended. */
  lost: string | null;
  problem: string | null;
}

const POLL_MS = 2_000;

/** What a run was started with; of one that can't be read, nothing. */
export function requestOf(item: CoworkItem): RunRequest {
  return item.kind === "tracked-run" ? item.input : {};
}

type RunRequest = Extract<CoworkItem, { kind: "tracked-run" }>["input"];

/** Undefined once the item has the result. */
export function liveJobId(item: CoworkItem): string | undefined {
  return item.status === "working" ? requestOf(item).jobId : undefined;
}

interface JobQueryState {
  state: { data?: JobReply | undefined; error: unknown };
}

/** A server that is silent for a moment has not ended the run; one that doesn't know it never will. */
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
