import { followStudioJob } from "../../common/studio/follow-job.js";
import { longCall, server } from "../kit/rpc.js";
import { refusalCode } from "./refusal.js";

const TIME_LIMIT_MS = 600_000;
const POLL_MS = 3_000;

/** Lets Fennick create something, and returns its address. The job continues if the user leaves the page. */
export async function runStudioJob(cartridgeId: string, args: Record<string, unknown>): Promise<string> {
  const { jobId } = await server.studio.generate.mutate({ cartridgeId, args }, longCall);
  const job = await followStudioJob(() => server.studio.jobStatus.query({ jobId }), {
    timeoutMs: TIME_LIMIT_MS,
    pollMs: POLL_MS,
    sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
    mayPass: mayStudioFailurePass,
  });
  if (job?.status === "done") {
    if (job.assetUrl) return job.assetUrl;
    throw new Error(`Fennick finished ${cartridgeId} but returned no asset`);
  }
  if (job?.status === "error") throw new Error(job.error || `Fennick failed on ${cartridgeId}`);
  const minutes = Math.round(TIME_LIMIT_MS / 60_000);
  throw new Error(`Fennick timed out on ${cartridgeId} after ${minutes} minutes`);
}

/**
 * Whether to repeat a failed status check, because the server may be restarting or the studio busy. We don't give up
 * then, because the job is already paid for.
 */
export function mayStudioFailurePass(error: unknown): boolean {
  const code = refusalCode(error);
  return code === undefined || code === "BAD_GATEWAY" || code === "INTERNAL_SERVER_ERROR";
}
