import { runClaude } from "./agent-run.js";
import { compareVersions, findVersion } from "./versions.js";

/** The first that keeps to `blockReadsOutsideWorkingDirectories`. Older ones ignore it without a word. */
const FIRST_SAFE_VERSION = "2.1.257";
const LIMIT_MS = 10_000;

/** An update counts at once, and nobody goes back to an older one while a server runs. */
let isSafe = false;

/** Why this machine's Claude may run no chip: an older one can read what other clients have uploaded. */
export async function chipClaudeProblem(): Promise<string | null> {
  if (isSafe) return null;
  const { stdout } = await runClaude(["--version"], { timeoutMs: LIMIT_MS });
  const version = findVersion(stdout);
  // One that says nothing doesn't run either, and its start tells why.
  if (version === null) return null;
  isSafe = compareVersions(version, FIRST_SAFE_VERSION) >= 0;
  return isSafe
    ? null
    : `Chips need Claude Code ${FIRST_SAFE_VERSION} or newer, and this machine has ${version}. Run "claude update", then start the chip again.`;
}
