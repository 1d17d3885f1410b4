export { bundledHarnessCommit, bundledHarnessHash, hasBundledHarness } from "./bundle.js";
export { harnessHome, needsHarnessSetup, readInstalledStamp } from "./home.js";
export { describeHarnessSetup, installHarnessFromBundle } from "./install.js";
export { describeMcpEnsure, ensureHarnessMcps } from "./mcps.js";
