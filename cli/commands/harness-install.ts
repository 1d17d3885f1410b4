import {
  bundledHarnessCommit,
  bundledHarnessHash,
  describeHarnessSetup,
  describeMcpEnsure,
  ensureHarnessMcps,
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
  if (force || (await isDue(bundle, appVersion))) {
    print(
      "Installing the team harness into ~/.claude. This adds the team hooks, permissions, plugins and marketplaces to " +
        "~/.claude/settings.json beside your own and sets the team statusLine and outputStyle (a " +
        "settings.json.backup.<time> is left beside it), and links the team skills, commands, agents and CLAUDE.md.",
    );
  }
  const setup = await installHarnessFromBundle(bundle, appVersion, undefined, { force });
  print(oneLine(describeHarnessSetup(setup)));
  if (setup.skipped === "already installed for this version") print("Pass --force to run it anyway.");

  const servers = await ensureHarnessMcps();
  print(oneLine(`MCP servers: ${describeMcpEnsure(servers)}`));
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
