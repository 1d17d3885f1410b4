/*
 * Carries out the studio's tools for an agent: it lists cartridges, starts a job or continues one.
 * Starting and continuing share one path, which polls the job, downloads its asset and writes it
 * to `out` in the worktree. The output path is checked before anything is paid for or waited on.
 * Once a job id exists, errors in polling or saving tell the agent how to resume that job, and a
 * wait that runs out is a normal result, not an error.
 */
import { isObject } from "../../common/json.js";
import { followStudioJob } from "../../common/studio/follow-job.js";
import { withPeriod } from "../../common/with-period.js";
import { wait } from "../../server/lib/wait.js";
import { explainServerError } from "../explain-server-error.js";
import { fetchAsset } from "./fetch-asset.js";
import { checkOutput, writeOutput } from "./output-file.js";
import { mayPass, type StudioServerApi } from "./studio-api.js";
import { CALL_WAIT_MS } from "./studio-tools.js";

const POLL_MS = 5_000;
const IS_AWAY = "Plenara isn't running. Ask the user to start it.";

/** A card's worktree, and how long a call waits for a job. */
export interface StudioSession {
  worktree: string;
  /**
   * Left out by runStudioMcp, so the defaults of 150 s per call and 5 s between polls apply there;
   * tests pass much shorter times.
   */
  waitMs?: number;
  pollMs?: number;
}

type Args = Record<string, unknown>;

/** Returns the text of the result. If the call fails, throws an error whose message is meant for the agent. */
export async function handleStudioTool(
  api: StudioServerApi,
  session: StudioSession,
  name: string,
  args: Args,
): Promise<string> {
  switch (name) {
    case "studio_cartridges":
      return listCartridges(api);
    case "studio_generate":
      return generate(api, session, args);
    case "studio_job":
      return continueJob(api, session, args);
    default:
      throw new Error(`Unknown tool: ${name}`);
  }
}

async function listCartridges(api: StudioServerApi): Promise<string> {
  const { cartridges } = await explainErrors(api.manifest());
  // Copies five chosen fields, so anything else a cartridge carries in the manifest doesn't reach
  // the agent.
  const shown = cartridges.map(({ id, label, inputs, cost, outExt }) => ({
    id,
    label,
    inputs,
    cost,
    outExt,
  }));
  return JSON.stringify(shown, null, 2);
}

async function generate(api: StudioServerApi, session: StudioSession, call: Args): Promise<string> {
  const { cartridgeId, args = {} } = call;
  // Check this first, because everything that is created has to be paid for.
  await checkOutput(session.worktree, call.out, call.overwrite === true);
  if (typeof cartridgeId !== "string" || !cartridgeId) {
    throw new Error("Give cartridgeId; studio_cartridges lists them.");
  }
  if (!isObject(args)) throw new Error("args must be an object of the cartridge's inputs.");
  // No job id is known if this request is cut off, so the agent can't be told to resume. It gets
  // this warning instead, before it decides to call again.
  const whenInterrupted = "The job may have started anyway, and each job costs money.";
  const { jobId } = await explainErrors(api.generate({ cartridgeId, args }), whenInterrupted);
  return waitAndSave(api, session, jobId, call);
}

async function continueJob(api: StudioServerApi, session: StudioSession, call: Args): Promise<string> {
  const { jobId } = call;
  // writeOutput checks the path again later, but a bad `out` should fail now and not after a wait
  // of up to 150 s.
  await checkOutput(session.worktree, call.out, call.overwrite === true);
  if (typeof jobId !== "string" || !jobId) throw new Error("Give the jobId studio_generate returned.");
  return waitAndSave(api, session, jobId, call);
}

/**
 * Ends in one of three ways: an error, a JSON text that says the job is still running, or a JSON
 * text with the saved path and its size.
 */
async function waitAndSave(
  api: StudioServerApi,
  { worktree, waitMs = CALL_WAIT_MS, pollMs = POLL_MS }: StudioSession,
  jobId: string,
  { out, overwrite }: Args,
): Promise<string> {
  const options = { timeoutMs: waitMs, pollMs, sleep: wait, mayPass };
  const job = await resumable(jobId, async () => {
    const seen = await followStudioJob(() => api.jobStatus(jobId), options);
    // Thrown inside `resumable`, so the agent also gets the job id and can ask again later.
    if (!seen) throw new Error("The job's service did not answer.");
    return seen;
  });
  const { status, assetUrl, error } = job;
  // Outside `resumable`, because polling a failed job again would not bring an asset.
  if (status === "error") throw new Error(`Fennick job ${jobId} failed: ${error || "no reason given"}`);
  if (status !== "done") {
    const next = `Still running. Call studio_job with jobId ${jobId} and the same out to keep waiting.`;
    return JSON.stringify({ jobId, status, next });
  }
  if (!assetUrl) throw new Error(`Fennick finished job ${jobId} but returned no asset.`);
  const path = String(out);
  // A failed download can be repeated through studio_job, which fetches the same job's asset. Only
  // a literal true allows replacing a file; the string "true" doesn't.
  const bytes = await resumable(jobId, () =>
    writeOutput(worktree, path, overwrite === true, (write) => fetchAsset(assetUrl, write)),
  );
  return JSON.stringify({ path, bytes, assetUrl, jobId });
}

/** Adds to an error how to continue with the job, because the job is already paid for. */
async function resumable<T>(jobId: string, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    const reason = explainServerError(error, { isAway: IS_AWAY });
    throw new Error(
      `${withPeriod(reason)} The job is ${jobId}; call studio_job with this jobId to try again without generating again.`,
    );
  }
}

/**
 * Takes a promise that has already started, so it can only reword a failure, not repeat the call.
 * Without `whenInterrupted`, an empty text is passed on.
 */
async function explainErrors<T>(call: Promise<T>, whenInterrupted = ""): Promise<T> {
  try {
    return await call;
  } catch (error) {
    throw new Error(explainServerError(error, { isAway: IS_AWAY, whenInterrupted }));
  }
}
