/*
 * Builds what a deploy test runs against: a shared repository with the design, a team cloud, a
 * config file and a caller for the app's procedures. The parts depend on each other in order,
 * since the config needs the address and token of the opened cloud. Tests use the returned `cloud`
 * and `deploys` to set up answers and to look at what a run recorded.
 */
import { defaultConfig } from "../../../common/records/default-config.js";
import { openTeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { writeJsonFile } from "../../store/json-file.js";
import { getConfigPath } from "../../store/paths.js";
import { initMintedTokens } from "../../store/tokens/minted-tokens.js";
import { openSharedRepo, REPO } from "../repo/design-repo.fixture.js";
import { forgetAccessChecks } from "./access/preflight.js";
import type { BrainOf } from "./brain-api.js";

export const SITE = { id: "7", name: "Acme", repoPath: "clients/acme/site", status: "deployed" };

/**
 * Reports that there is no keychain and drops what is written, so tests don't depend on the one of
 * the machine.
 */
const noKeychain = {
  available: () => false,
  read: async () => null,
  write: async () => undefined,
  remove: async () => undefined,
};

/** Opens a machine whose user may deploy, with a design in the shared repository and a cloud that keeps the runs. */
export async function openDeploys(files: Record<string, string> = { "index.html": "<h1>Acme</h1>" }) {
  // Puts each file in the site's output folder: "index.html" becomes
  // "clients/acme/site/output/index.html".
  const shared = await openSharedRepo(
    Object.fromEntries(
      Object.entries(files).map(([path, text]) => [`${SITE.repoPath}/output/${path}`, text]),
    ),
  );
  const cloud = await openTeamCloud();
  const { deploys } = cloud;
  // `findDeployedSite` looks the site up by id in this list, so a run can't advance without the
  // entry.
  cloud.sites.deployed = [SITE];
  cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: true });
  const config = {
    ...defaultConfig(),
    dnaRepo: REPO,
    cloud: { enabled: true, workersUrl: cloud.url, mcpTransport: "http" as const },
  };
  // The token is added only to the file. The `config` that is returned and given to the context is
  // the one built above, without this token.
  await writeJsonFile(getConfigPath(), { ...config, cloud: { ...config.cloud, apiToken: cloud.token } });
  await initMintedTokens({ items: noKeychain, configPath: getConfigPath(), log: () => undefined });
  forgetAccessChecks();
  const ctx = createServerContext(config);
  return {
    ...{ shared, cloud, deploys, config, ctx, app: createAppCaller(ctx) },
    site: { id: SITE.id, repo: null, repoPath: SITE.repoPath, wpSiteId: null },
    /** Returns access to the same cloud for a colleague. */
    brainOf(name: string): BrainOf {
      // The cloud must both accept the token and know whose it is, so it is registered in two
      // places.
      const token = `token-of-${name}`;
      cloud.tokens.add(token);
      deploys.people.set(token, name);
      return () => ({ workersUrl: cloud.url, apiToken: token });
    },
  };
}
