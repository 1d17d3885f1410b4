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
  /** Defaults to the data directory. */
  stateDir?: string;
  log?: (line: string) => void;
  now?: () => Date;
  /**
   * Whether the server's start is still installing what a new machine lacks. Until it has finished, these things don't
   * count as missing, and nothing is recorded.
   */
  isSettingUp?: boolean;
}

/** The ids of the checks for what the server installs by itself when it starts. */
const SET_UP_AT_START = ["harness", "chrome-devtools"];

let last: DependencyCheckResult | null = null;

/** Null until this process has finished its first check. */
export function getLastDependencyCheck(): DependencyCheckResult | null {
  return last;
}

/** Returns the current settings that the check needs. */
export function dependencyCheckInput(config: AppConfig): DependencyCheckInput {
  return {
    showcaseEnabled: config.showcase?.enabled,
    cloudUrl: config.cloud?.workersUrl,
    rirorazServerPath: config.rirorazServerPath,
    teamHarnessSetup: config.teamHarnessSetup,
    cloudApiToken: getBrainToken(),
  };
}

/**
 * Checks what this machine has, and logs what has changed since the last check. Never throws, but returns null if the
 * check fails.
 */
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
