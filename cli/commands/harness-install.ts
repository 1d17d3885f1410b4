/*
 * Installs the bundled team harness, then makes sure that its MCP servers are set up. The second
 * step follows even if the first was skipped or failed, and a failure in either gives exit code 1.
 */
import {
  bundledHarnessCommit,
  bundledHarnessHash,
  describeHarnessSetup,
  describeMcpEnsure,
  ensureHarnessMcps,
  hasBundledHarness,
  installHarnessFromBundle,
  needsHarnessSetup,
  readInstalledStamp,
} from "../../server/api/machine/harness/index.js";
import { getPkgVersion } from "../../server/lib/program.js";
import { getBundledHarnessRepoDir } from "../../server/store/paths.js";
import { oneLine, print } from "../output.js";

export async function installHarness({ force = false }: { force?: boolean }): Promise<void> {
  const bundle = getBundledHarnessRepoDir();
  const appVersion = getPkgVersion();
  // Decides only about the notice, so that it appears before the work begins. The installer is
  // called in any case and makes its own decision.
  if (hasBundledHarness(bundle) && (force || (await isDue(bundle, appVersion)))) {
    print(
      "Installing the team harness: the team's working rules for every session. What you have in ~/.claude stays.",
    );
  }
  const setup = await installHarnessFromBundle(bundle, appVersion, undefined, { force });
  print(oneLine(describeHarnessSetup(setup)));
  if (setup.skipped === "already installed for this version") print("Pass --force to run it anyway.");

  const servers = await ensureHarnessMcps();
  print(oneLine(`MCP servers: ${describeMcpEnsure(servers)}`));
  // A setup that didn't run is a failure only if it gives an error. Being skipped as already
  // installed is normal.
  const hasFailed = setup.ran ? !setup.ok : setup.error !== undefined;
  if (hasFailed || servers.failed.length > 0) process.exitCode = 1;
}

async function isDue(bundle: string, appVersion: string): Promise<boolean> {
  return needsHarnessSetup(await readInstalledStamp(), {
    appVersion,
    harnessCommit: await bundledHarnessCommit(bundle),
    harnessHash: await bundledHarnessHash(bundle),
  });
}
