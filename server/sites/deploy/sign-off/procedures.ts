import type { DeployRun, DeployStep } from "../../../../common/deploy/records.js";
import type { AppConfig } from "../../../../common/records/config.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import { asRpc, CloudRuns } from "../cloud-runs.js";
import { parseSignOff, type SignOffFields } from "./parse-sign-off.js";

interface StepPosition {
  runId: string;
  idx: number;
}

/** Marks a manual step as passed, and records the fields that the user filled in. */
export function signOffStep(
  config: AppConfig,
  { fields, ...position }: StepPosition & { fields: SignOffFields },
): Promise<DeployRun> {
  return asRpc(
    finishByHand(config, position, (step, run) => {
      if (step?.kind !== "manual") throw new RpcError("BAD_REQUEST", "Only a manual step can be signed off.");
      return { status: "passed", data: parseSignOff(step.key, fields, run) };
    }),
  );
}

/** Ends the run, because a wrong recipient has to be fixed in the design. */
export function rejectForms(
  config: AppConfig,
  { page, ...position }: StepPosition & { page: string },
): Promise<DeployRun> {
  return asRpc(
    finishByHand(config, position, (step) => {
      if (step?.key !== "confirm-forms")
        throw new RpcError("BAD_REQUEST", "Only Confirm the form recipients can be rejected.");
      const output = `Fix the form on ${page} in the design repo, then start a new run.`;
      return { status: "failed", output, data: { final: true } };
    }),
  );
}

async function finishByHand(
  config: AppConfig,
  { runId, idx }: StepPosition,
  outcomeOf: (step: DeployStep | undefined, run: DeployRun) => Record<string, unknown>,
): Promise<DeployRun> {
  const cloud = new CloudRuns(config);
  const run = await cloud.read(runId);
  const step = run.steps.find((other) => other.idx === idx);
  const outcome = outcomeOf(step, run);
  try {
    await cloud.step(runId, idx, "claim");
  } catch (error) {
    // Continue if the user already has the step, because an earlier attempt may have been interrupted after claiming
    // it.
    const isMine = isRefusal(error, 409) && step?.heldByMe;
    if (!isMine) throw error;
  }
  return cloud.step(runId, idx, "finish", outcome);
}
