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

/** What runs on the machine of whoever moves a run on, by the step's key. */
export const stepRunners: Runners = {
  preflight: accessStep,
  fetch: fetchStep,
  stage: stageStep,
  upload: uploadStep,
  baseline: baselineStep,
  checks: launchChecksStep,
  tracking: trackingStep,
};

/** What a person asks for by the step, and a look at the world decides. */
export const manualStepChecks: Runners = { dns: dnsResolveCheck };
