/*
 * Builds the surroundings for publishing tests: a shared repository, a team cloud, a design host
 * on that cloud, and a server context with one project. The configuration is written to disk
 * first, then the tokens and the organization's connections are loaded, and only then is the
 * context created. The parts are returned together, so that a test can change or inspect the same
 * ones that the publish uses.
 */
import { join } from "node:path";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openDesignHost, openTeamCloud } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { loadOrgConnections } from "../../store/cloud/org-connections.js";
import { writeJsonFile } from "../../store/json-file.js";
import { getConfigPath, getDefaultWorktreeDir } from "../../store/paths.js";
import { readTokensOfConfig } from "../../store/tokens/keychain.fixture.js";
import { openSharedRepo, REPO, writeText } from "../repo/design-repo.fixture.js";

/** Opens a machine whose organization publishes designs, with the project for designs. */
export async function openPublishing({ showcase = {} }: { showcase?: Record<string, boolean> } = {}) {
  const shared = await openSharedRepo();
  const cloud = await openTeamCloud();
  const host = await openDesignHost(cloud);
  // `showcase` is spread last, so a test can switch single gallery settings.
  const config = {
    ...defaultConfig(),
    dnaRepo: REPO,
    cloud: { enabled: true, workersUrl: cloud.url, mcpTransport: "http" as const },
    showcase: {
      enabled: true,
      crossMachineSync: true,
      pagesProject: "designs",
      title: "Our designs",
      ...showcase,
    },
  };
  // Only the copy on disk gets the API token; the context is created from `config` without it.
  await writeJsonFile(getConfigPath(), { ...config, cloud: { ...config.cloud, apiToken: cloud.token } });
  await readTokensOfConfig();
  await loadOrgConnections(async () => cloud.orgConnections);
  const ctx = createServerContext(config);
  await ctx.registry.add("", "Vediza DAV");
  const slug = "vediza-dav";
  const board = await ctx.getBoardManager(slug);
  return {
    ...{ shared, cloud, host, ctx, slug, board },
    /** Creates a card whose agent has built these files. */
    async addDesign(title: string, files: Record<string, string>, more: Partial<Card> = {}) {
      const input = { title, prompt: "", columnId: "backlog", baseRef: "dna-base" };
      const { id } = await board.createCard({ ...input, isolation: "worktree" });
      // `site` must match the last folder of `output` below, where the files are written. `more`
      // comes later and can override it.
      await board.updateCard(id, { dnaOutputSlug: "site", ...more });
      const output = join(getDefaultWorktreeDir(), id, "output", "site");
      for (const [path, text] of Object.entries({ "design-dna.yml": "dna_hash: abc\n", ...files }))
        await writeText(join(output, path), text);
      // Tests use `output` to change or remove files between publishes.
      return { id, output };
    },
  };
}
