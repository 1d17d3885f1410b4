import type { DeployRun } from "../../../common/deploy/records.js";
import type { AppConfig } from "../../../common/records/config.js";
import type { RunSite } from "./machine-step.js";

export interface AdvancedRun {
  run: DeployRun;
  /** Why nothing went on; null when a step did. */
  message: string | null;
}

export async function advanceRun(
  _runId: string,
  _context: { config: AppConfig; site: RunSite },
  _idx?: number,
): Promise<AdvancedRun> {
  throw new Error("not there yet");
}
