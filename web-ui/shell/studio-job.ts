import { followStudioJob } from "../../common/studio/follow-job.js";
import { longCall, server } from "../kit/rpc.js";
import { refusalCode } from "./refusal.js";

const TIME_LIMIT_MS = 600_000;
const POLL_MS = 3_000;

/** Has Fennick make something, and gives its address. Leaving the page leaves the job alone. */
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

/** A look at a job that failed for now: the server restarts, or the studio is busy. What it makes is paid for. */
export function mayStudioFailurePass(error: unknown): boolean {
  const code = refusalCode(error);
  return code === undefined || code === "BAD_GATEWAY" || code === "INTERNAL_SERVER_ERROR";
}
