import { baselineStep } from "../live/checks/baseline.js";
import { dnsResolveCheck } from "../live/checks/dns.js";
import { launchChecksStep } from "../live/checks/launch-checks.js";
import { trackingStep } from "../live/checks/tracking.js";
import type { MachineStepRunner } from "./machine-step.js";
import { accessStep } from "./steps/access.js";
import { fetchStep } from "./steps/fetch.js";
import { stageStep } from "./steps/stage.js";
import { uploadStep } from "./steps/upload.js";

type Runners = Readonly<Record<string, MachineStepRunner>>;

/** The steps that run on the machine of the user who advances the run, by step key. */
export const stepRunners: Runners = {
  preflight: accessStep,
  fetch: fetchStep,
  stage: stageStep,
  upload: uploadStep,
  baseline: baselineStep,
  checks: launchChecksStep,
  tracking: trackingStep,
};

/**
 * The checks of manual steps, by step key. A check runs when the user asks for its step. If it succeeds, the step
 * passes.
 */
export const manualStepChecks: Runners = { dns: dnsResolveCheck };
