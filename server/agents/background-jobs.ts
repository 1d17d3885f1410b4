import { randomUUID } from "node:crypto";

/** Long work whose progress a page can ask for. Jobs are lost when the server restarts. */
export interface BackgroundJob<T = unknown> {
  id: string;
  status: "running" | "done" | "failed";
  startedAt: number;
  finishedAt?: number;
  /** The last lines that the work reported. */
  progress: string[];
  result?: T;
  error?: string;
}

const MAX_KEPT_JOBS = 20;
const MAX_PROGRESS_LINES = 50;

const jobs = new Map<string, BackgroundJob>();

/** Starts the work and returns its job, which is updated while the work runs. */
export function startJob<T>(
  work: (report: (line: string) => void) => Promise<T>,
  onFinish?: (job: BackgroundJob<T>) => unknown,
  id: string = randomUUID(),
): BackgroundJob<T> {
  const job: BackgroundJob<T> = { id, status: "running", startedAt: Date.now(), progress: [] };
  jobs.set(id, job);
  deleteOldJobs();
  const report = (line: string) => {
    job.progress.push(line);
    if (job.progress.length > MAX_PROGRESS_LINES) job.progress.shift();
  };
  // Call `work` inside a promise. If it throws before it returns its own promise, the job then fails like any other.
  void new Promise<T>((resolve) => resolve(work(report)))
    .then(
      (result) => Object.assign(job, { status: "done", result, finishedAt: Date.now() }),
      (error: unknown) => {
        const message = error instanceof Error ? error.message : "The job failed.";
        Object.assign(job, { status: "failed", error: message, finishedAt: Date.now() });
      },
    )
    .then(() => onFinish?.(job))
    .catch(() => undefined);
  return job;
}

export function getJob(id: string): BackgroundJob | undefined {
  return jobs.get(id);
}

export function clearJobs(): void {
  jobs.clear();
}

/** If there are too many jobs, deletes those that finished first. Keeps all running ones. */
function deleteOldJobs(): void {
  const finished = [...jobs.values()]
    .filter(({ status }) => status !== "running")
    .toSorted((a, b) => (a.finishedAt ?? 0) - (b.finishedAt ?? 0));
  for (const { id } of finished.slice(0, Math.max(0, jobs.size - MAX_KEPT_JOBS))) jobs.delete(id);
}
