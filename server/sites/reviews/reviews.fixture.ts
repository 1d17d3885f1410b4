/*
 * Gives the review tests a complete setup: a sandbox, a team cloud, a server context connected to
 * it and a caller for the app's procedures. The project's board is local until a test calls
 * joinCloud.
 */
import { onTestFinished, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { makeRepo, openSandbox, openTeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { loadOrgConnections } from "../../store/cloud/org-connections.js";

export const REVIEW_BASE = "https://review.test";

/** Opens a machine with the project "shop", whose organization lets clients review. */
export async function openReviews({ hasLinks = true } = {}) {
  const sandbox = openSandbox({ apply: true });
  const cloud = await openTeamCloud();
  vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cloudflare = { configured: true, config: { reviewBaseUrl: REVIEW_BASE }, secrets: {} };
  // Without the connection there is no review address, which is how tests get an organization
  // without links.
  cloud.orgConnections = { upstream: "live", connections: hasLinks ? { cloudflare } : {} };
  // Loaded before the context is created, so the review address is known from the start.
  await loadOrgConnections(async () => cloud.orgConnections);
  const ctx = createServerContext({
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: cloud.url, mcpTransport: "http" },
  });
  const project = await ctx.registry.add(await makeRepo({ sandbox }), "Shop");
  return {
    ...{ sandbox, cloud, ctx, project, reviews: cloud.reviews, app: createAppCaller(ctx) },
    board: () => ctx.getBoardManager("shop"),
    // Asks for the board manager on each call, because joinCloud evicts the earlier one.
    cards: async () => (await ctx.getBoardManager("shop")).getCards(),
    /** Moves the project's board to the team cloud. */
    async joinCloud() {
      const shared = cloud.addProject("shop");
      await ctx.registry.updateMeta("shop", { cloudSynced: true });
      // Evicted after the flag is set, so that the next manager is opened with the new setting.
      await ctx.evictBoardManager("shop");
      return shared;
    },
  };
}
