import type { AppConfig } from "../../../../common/records/config.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { getDataDir } from "../../../store/paths.js";
import { getBrainToken } from "../../../store/tokens/minted-tokens.js";
import type { PackageManager } from "./install-commands.js";
import { type DependencyCheckInput, probeDependencies } from "./probe.js";
import {
  type DependencyDiff,
  type DependencyRecord,
  dependencyLogLines,
  diffAgainstRecord,
  readRecord,
  recordFromResults,
  writeRecord,
} from "./record.js";
import { assessDependencies, type DependencyRow } from "./rows.js";

export interface DependencyCheckResult {
  results: DependencyRow[];
  diff: DependencyDiff;
  record: DependencyRecord;
  packageManager: PackageManager | null;
}

interface CheckOptions {
  /** The data directory when absent. */
  stateDir?: string;
  log?: (line: string) => void;
  now?: () => Date;
  /** The start sets up what a new machine lacks. Until that is over, it is not missing, and nothing is noted. */
  isSettingUp?: boolean;
}

/** What the start brings along by itself. */
const SET_UP_AT_START = ["harness", "chrome-devtools"];

let last: DependencyCheckResult | null = null;

/** Null until the first check of this process is through. */
export function getLastDependencyCheck(): DependencyCheckResult | null {
  return last;
}

/** What the check needs of the settings, as they are now. */
export function dependencyCheckInput(config: AppConfig): DependencyCheckInput {
  return {
    showcaseEnabled: config.showcase?.enabled,
    cloudUrl: config.cloud?.workersUrl,
    rirorazServerPath: config.rirorazServerPath,
    teamHarnessSetup: config.teamHarnessSetup,
    cloudApiToken: getBrainToken(),
  };
}

/** Looks what this machine has, and logs what changed since the last look. Never rejects. */
export async function runBootDependencyCheck(
  input: DependencyCheckInput,
  options: CheckOptions = {},
): Promise<DependencyCheckResult | null> {
  const { stateDir = getDataDir(), now = () => new Date(), isSettingUp = false } = options;
  const log = options.log ?? ((line: string) => logWarning("deps", line));
  try {
    const time = now().toISOString();
    const probe = await probeDependencies({ stateDir, ...input });
    const all = assessDependencies(probe);
    const results = isSettingUp ? all.filter(({ id }) => !SET_UP_AT_START.includes(id)) : all;
    const previous = await readRecord(stateDir);
    const diff = diffAgainstRecord(previous, results);
    const record = recordFromResults(previous, results, time);
    if (!isSettingUp) {
      for (const line of dependencyLogLines(results, diff, previous === null)) log(line);
      await writeRecord(stateDir, record);
    }
    last = { results, diff, record, packageManager: probe.packageManager };
    return last;
  } catch (error) {
    log(`dependency check could not run: ${errorMessage(error)}`);
    return null;
  }
}
