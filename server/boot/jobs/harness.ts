import type { AppConfig } from "../../../common/records/config.js";
import {
  describeHarnessSetup,
  describeMcpEnsure,
  ensureHarnessMcps,
  installHarnessFromBundle,
  readInstalledStamp,
} from "../../api/machine/harness/index.js";
import { log, logWarning } from "../../lib/log.js";
import { getPkgVersion, isPackagedBuild } from "../../lib/program.js";
import { getBundledHarnessRepoDir } from "../../store/paths.js";
import { describeDnaRefresh, NO_DNA_CLONE, refreshVendoredDna } from "./design-engine.js";
import { copyBundledSkillsToHome } from "./home-skills.js";

/** Updates the team's instructions, skills and design engine on this machine, unless the user has turned that off. */
export async function setUpHarness({ teamHarnessSetup }: AppConfig): Promise<void> {
  const optedOut = teamHarnessSetup === false;
  if (!optedOut) await provideSkills();
  const wasInstalled = await installHarness(optedOut);
  if (!optedOut) await refreshDesignEngine(wasInstalled);
}

async function provideSkills(): Promise<void> {
  const { replacedDangling } = await copyBundledSkillsToHome();
  if (replacedDangling.length === 0) return;
  logWarning(
    "harness-skills",
    `replaced ${replacedDangling.join(", ")} in ~/.claude/skills with the copy bundled with the app; ` +
      "the link pointed into the harness at something no longer there",
  );
}

/**
 * Runs the harness's own set-up if necessary, and returns whether it ran. In a source checkout, only does this for
 * users who have installed the harness before.
 */
async function installHarness(optedOut: boolean): Promise<boolean> {
  if (!isPackagedBuild() && !(await readInstalledStamp())) return false;
  const bundle = getBundledHarnessRepoDir();
  const result = await installHarnessFromBundle(bundle, getPkgVersion(), undefined, { optedOut });
  if (result.ran || result.error)
    log("harness-setup", describeHarnessSetup(result), result.ok ? "info" : "warn");
  return result.ran;
}

async function refreshDesignEngine(wasInstalled: boolean): Promise<void> {
  const refresh = await refreshVendoredDna();
  const outcome = describeDnaRefresh(refresh);
  if (refresh.skipped !== NO_DNA_CLONE) {
    log("harness-dna", outcome, refresh.skipped ? "warn" : "info");
    return;
  }
  if (!isPackagedBuild()) return;
  // The set-up has linked skills to the engine's checkout, but could not clone the engine. So replace the broken links
  // with copies.
  if (wasInstalled) await provideSkills();
  logWarning(
    "harness-dna",
    `${outcome}; setup.sh did not clone Kelvaro/dna and runs again on the next app update`,
  );
}

/** Registers with Claude the MCP servers that the team's sessions need. Does nothing in a source checkout. */
export async function registerHarnessMcps(): Promise<void> {
  if (!isPackagedBuild()) return;
  const result = await ensureHarnessMcps();
  if (result.failed.length > 0) logWarning("harness-mcp", describeMcpEnsure(result));
  else if (result.installed.length + result.skipped.length > 0) log("harness-mcp", describeMcpEnsure(result));
}
