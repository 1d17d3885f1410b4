import { setMaxListeners } from "node:events";
import { logFailure } from "../lib/log.js";

/** A job that starts when the server listens and stops when the server closes. */
export interface ListeningJob {
  /** The component that a failure is logged under. */
  tag: string;
  /** The log's text before the error's message, such as "refresh failed". */
  failure: string;
  /** How long after the server's start the job first runs. Defaults to 0. */
  afterMs?: number;
  /** Repeats the job at this interval, but skips a run while the previous one is still going. */
  everyMs?: number;
  /**
   * The signal is aborted when the server begins to close. A job that is still running must not change anything after
   * that.
   */
  run(signal: AbortSignal): unknown;
}

/** Starts all jobs independently of each other. Returns a function that stops them for good. */
export function startJobs(jobs: readonly ListeningJob[]): () => void {
  const controller = new AbortController();
  // Allow any number of listeners. Each job adds one, and Node warns of a leak if there are more than ten.
  setMaxListeners(0, controller.signal);
  for (const job of jobs) startJob(job, controller.signal);
  return () => controller.abort();
}

/**
 * Calls `stop` when the signal is aborted, or at once if it already is. For jobs that start something that must be
 * stopped.
 */
export function stopWith(signal: AbortSignal, stop: () => unknown): void {
  if (signal.aborted) stop();
  else signal.addEventListener("abort", () => stop(), { once: true });
}

function startJob(job: ListeningJob, signal: AbortSignal): void {
  const { afterMs = 0, everyMs } = job;
  let isRunning = false;
  const run = async () => {
    if (isRunning) return;
    isRunning = true;
    try {
      await job.run(signal);
    } catch (error) {
      if (!signal.aborted) logFailure(job.tag, job.failure, error);
    } finally {
      isRunning = false;
    }
  };
  const begin = () => {
    void run();
    if (everyMs === undefined) return;
    const interval = setInterval(run, everyMs);
    stopWith(signal, () => clearInterval(interval));
  };
  const delay = setTimeout(begin, afterMs);
  stopWith(signal, () => clearTimeout(delay));
}
