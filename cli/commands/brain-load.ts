/*
 * Runs one brain load for a client and uses its result as the exit code. The arguments are checked
 * before the context is opened. The signal handlers are in place before the run starts, so that an
 * interrupted run can still be reported as ended.
 */
import type { BrainLoadTrigger } from "../../common/records/brain-load.js";
import { CHECKPOINT_CAP_MS } from "../../server/boot/shut-down.js";
import { brainLoadRun } from "../../server/cloud/brain-load/run-command.js";
import { stopRuns } from "../../server/cloud/brain-load/runs.js";
import { setGoogleOAuthClient } from "../../server/integrations/mail/google-client.js";
import { stopBoundRuns } from "../../server/lib/process/until-server-stops.js";
import { wait } from "../../server/lib/wait.js";
import { openContext } from "../open-context.js";
import { fail } from "../output.js";

const TRIGGERS: readonly BrainLoadTrigger[] = ["schedule", "catch-up", "manual"];
/**
 * 128 + 2, the shell's convention for SIGINT. It is used for all three signals.
 */
const INTERRUPTED = 130;

export async function runBrainLoadCommand(
  action: string,
  options: { client: string; trigger: string },
): Promise<void> {
  // Looking the text up in the list also narrows it to the trigger type. An unknown word gives
  // undefined.
  const trigger = TRIGGERS.find((known) => known === options.trigger);
  if (action !== "run" || !trigger) {
    fail("Usage: brain-load run --client <slug> [--trigger schedule|catch-up|manual]");
    return;
  }
  const context = await openContext();
  setGoogleOAuthClient(context.config.googleOAuthClientId, context.config.googleOAuthClientSecret);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.once(signal, () => void stop());
  process.exitCode = await brainLoadRun(context, options.client, trigger);
}

/**
 * Ends the command when it is interrupted. First tells the team cloud that the run has ended, otherwise the run's lock
 * would block the next one.
 */
async function stop(): Promise<void> {
  stopBoundRuns();
  // Waits for the report no longer than the cap. A failed report is ignored, so the exit below is
  // reached anyway.
  await Promise.race([stopRuns(), wait(CHECKPOINT_CAP_MS)]).catch(() => undefined);
  process.exit(INTERRUPTED);
}
