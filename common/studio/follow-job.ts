/** The state of a job in the design studio. The job is running unless its status is "done" or "error". */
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
  /**
   * Whether the job may still succeed after a request has failed with this error. It is then checked again, because the
   * job costs money.
   */
  mayPass(error: unknown): boolean;
}

/**
 * Polls a job until it ends or the time is up, and returns its last known state. Checks it once more after the last
 * wait. Null if no request got an answer.
 */
export async function followStudioJob(
  check: () => Promise<StudioJob>,
  { timeoutMs, pollMs, sleep, now = Date.now, mayPass }: FollowOptions,
): Promise<StudioJob | null> {
  const deadline = now() + timeoutMs;
  let job: StudioJob | null = null;
  for (;;) {
    try {
      job = await check();
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    if (job?.status === "done" || job?.status === "error" || now() >= deadline) return job;
    await sleep(pollMs);
  }
}
