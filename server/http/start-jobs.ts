import { setMaxListeners } from "node:events";
import { logFailure } from "../lib/log.js";

/** Work that begins when the server listens and ends with it. */
export interface ListeningJob {
  /** The component that a failure is logged under. */
  tag: string;
  /** What the log says before the error's own words, as "refresh failed". */
  failure: string;
  /** How long after the server listens it runs first. Default: at once. */
  afterMs?: number;
  /** It runs again at this pace, yet never beside itself: a run that takes longer costs the ones it covers. */
  everyMs?: number;
  /** Aborted when the server begins to close. From then on a run under way changes nothing any more. */
  run(signal: AbortSignal): unknown;
}

/** Starts all jobs, each on its own. The result stops them for good. */
export function startJobs(jobs: readonly ListeningJob[]): () => void {
  const controller = new AbortController();
  // Each job listens for the end; Node takes more than ten for a leak.
  setMaxListeners(0, controller.signal);
  for (const job of jobs) startJob(job, controller.signal);
  return () => controller.abort();
}

/** For a job that starts something with an end of its own, which may be ready only after the server's. */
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
