import type { DeployRun } from "../../../common/deploy/records.js";
import type { AppConfig } from "../../../common/records/config.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import type { BrainOf } from "./brain-api.js";

/** The fields of a site in the team's list that the steps need. */
export type RunSite = Required<Pick<DeployedSite, "id" | "repo" | "repoPath" | "wpSiteId">>;

export interface MachineStep {
  /** The run as it was when this machine claimed the step. */
  run: DeployRun;
  site: RunSite;
  /** The fields that earlier steps recorded. If several steps recorded the same field, the last one counts. */
  data: Record<string, unknown>;
  brain: BrainOf;
  config: AppConfig;
  /**
   * The run's own folder on this machine. Files of earlier steps may be missing, because another machine ran them or
   * the folder was removed.
   */
  scratchDir: string;
  /** Aborts when a colleague takes over the step, the run ends or the server stops. */
  signal: AbortSignal;
}

export interface StepResult {
  ok: boolean;
  /** What the step did, or why it failed. The whole team can read this. */
  output: string;
  data?: Record<string, unknown>;
}

export type MachineStepRunner = (step: MachineStep) => Promise<StepResult>;
