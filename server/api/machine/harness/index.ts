export { bundledHarnessCommit, bundledHarnessHash } from "./bundle.js";
export { findGitBash } from "./git-bash.js";
export {
  harnessHome,
  localHarnessEdits,
  needsHarnessSetup,
  readHarnessError,
  readInstalledStamp,
} from "./home.js";
export { describeHarnessSetup, type HarnessInstallResult, installHarnessFromBundle } from "./install.js";
export {
  describeMcpEnsure,
  ensureHarnessMcps,
  installedMcpNames,
  type McpEnsureResult,
  REQUIRED_MCPS,
} from "./mcps.js";
