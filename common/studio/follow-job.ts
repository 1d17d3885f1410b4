/** How a job of the design studio stands. Any status but "done" and "error" means that it still runs. */
export interface StudioJob {
  status: string;
  assetUrl?: string;
  error?: string;
}

export interface FollowOptions {
  timeoutMs: number;
  pollMs: number;
  sleep(ms: number): Promise<unknown>;
  now?: () => number;
  /** Whether a failed look says nothing of the job. Then it is looked at again: what it makes is paid for. */
  mayPass(error: unknown): boolean;
}

/**
 * Looks at a job until it has ended or the time is up, and gives what it saw last. A job that ends during the last wait
 * is still seen. Null when no look in all that time got an answer.
 */
export async function followStudioJob(
  look: () => Promise<StudioJob>,
  { timeoutMs, pollMs, sleep, now = Date.now, mayPass }: FollowOptions,
): Promise<StudioJob | null> {
  const deadline = now() + timeoutMs;
  let job: StudioJob | null = null;
  for (;;) {
    try {
      job = await look();
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    if (job?.status === "done" || job?.status === "error" || now() >= deadline) return job;
    await sleep(pollMs);
  }
}
