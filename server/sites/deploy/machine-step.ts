import type { DeployRun } from "../../../common/deploy/records.js";
import type { AppConfig } from "../../../common/records/config.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { BrainOf } from "./brain-api.js";

/** What the steps need to know of a site in the team's list. */
export type RunSite = Required<Pick<DeployedSite, "id" | "repo" | "repoPath" | "wpSiteId">>;

export interface MachineStep {
  /** As it was when this machine claimed the step. */
  run: DeployRun;
  site: RunSite;
  /** What the steps before recorded, later ones over earlier. */
  data: Record<string, unknown>;
  brain: BrainOf;
  config: AppConfig;
  /** The run's own folder on this machine. Another machine has done the steps before, or it was removed since. */
  scratchDir: string;
  /** Somebody else has the step, the run has ended, or the server stops. */
  signal: AbortSignal;
}

export interface StepResult {
  ok: boolean;
  /** What the team reads about it. */
  output: string;
  data?: Record<string, unknown>;
}

/** The one shape of all steps that run on a person's machine. */
export type MachineStepRunner = (step: MachineStep) => Promise<StepResult>;
