import { runClaude } from "./agent-run.js";
import { compareVersions, findVersion } from "./versions.js";

/**
 * The first version of Claude that obeys the setting `blockReadsOutsideWorkingDirectories`. Older ones silently ignore
 * it.
 */
const FIRST_SAFE_VERSION = "2.1.257";
/** Long, because a busy machine may take a while to start Claude for the first time. */
const LIMIT_MS = 30_000;

/**
 * Whether Claude was found to be new enough. An old version is checked again each time, so that an update counts at
 * once.
 */
let isSafe = false;

/**
 * Returns why this machine's Claude can't run chips: an older version could read what other clients have uploaded. Null
 * if it can, or if Claude prints no version.
 */
export async function chipClaudeProblem(): Promise<string | null> {
  if (isSafe) return null;
  const { end, stdout } = await runClaude(["--version"], { timeoutMs: LIMIT_MS });
  if (end === "timeout") return "Claude Code didn't answer. Start the chip again.";
  const version = findVersion(stdout);
  // If Claude prints no version, it probably can't run at all. Starting the chip will then show the reason.
  if (version === null) return null;
  isSafe = compareVersions(version, FIRST_SAFE_VERSION) >= 0;
  return isSafe
    ? null
    : `Chips need Claude Code ${FIRST_SAFE_VERSION} or newer, and this machine has ${version}. Run "claude update", then start the chip again.`;
}
