import type { ServerContext } from "../api/context.js";
import type { ListeningJob } from "../http/start-jobs.js";
import { cloudConfigOf, usableCloud } from "../store/cloud/platform-cloud-config.js";

/**
 * Users open the page right after a start. Jobs that start programs or read much wait this long, so that they don't
 * delay the page.
 */
export const PAGE_OPENED_MS = 2_000;
const SERVER_START = new Date(Date.now() - process.uptime() * 1_000);

/**
 * The jobs that run once after every start, while the server already answers. Each job does one thing, and none of them
 * can make the start fail.
 */
export function startUpJobs(ctx: ServerContext): ListeningJob[] {
  return [
    ownCommand,
    ...forThePage(ctx),
    ...forLater(ctx).map((job) => ({ afterMs: PAGE_OPENED_MS, ...job })),
  ];
}

/** Installs the `plenara` command for agents. This job runs at once, because agents may start at any moment. */
const ownCommand: ListeningJob = {
  tag: "command",
  failure: "agents can't call plenara by its name",
  run: async () => (await import("./jobs/own-command.js")).installOwnCommand(),
};

function forThePage(ctx: ServerContext): ListeningJob[] {
  return [
    {
      tag: "brand",
      failure: "could not be loaded",
      async run() {
        const { loadOrgBrand } = await import("../store/brand/load-org-brand.js");
        await loadOrgBrand(usableCloud(cloudConfigOf(ctx.config)));
      },
    },
    {
      tag: "connections",
      failure: "could not be loaded",
      async run() {
        const { refreshOrgConnections } = await import("../store/cloud/org-connections.js");
        await refreshOrgConnections(ctx);
      },
    },
  ];
}

function forLater(ctx: ServerContext): ListeningJob[] {
  const { config } = ctx;
  const setUps: Promise<unknown>[] = [];
  /** Registers work that the check of this machine's tools has to wait for. */
  const settingUp = (work: () => Promise<void>) => async () => {
    const done = work();
    setUps.push(done.catch(() => {}));
    await done;
  };
  return [
    {
      tag: "cowork",
      failure: "interrupted work could not be marked",
      run: async () => (await import("../cowork/items/repairs.js")).repairItems(ctx, SERVER_START),
    },
    {
      tag: "worktree",
      failure: "unfinished merges could not be looked for",
      run: async () => (await import("./jobs/interrupted-merges.js")).removeInterruptedMerges(ctx),
    },
    {
      tag: "mcp",
      failure: "the agent's servers could not be listed",
      run: async () => (await import("../agents/agent/browser-devtools.js")).detectBrowserDevtools(),
    },
    {
      tag: "cursor",
      failure: "MCP servers could not be registered",
      run: async () => (await import("./jobs/cursor-mcp.js")).installCursorMcp(),
    },
    {
      tag: "skills",
      failure: "worktree refresh threw",
      run: async () => (await import("./jobs/worktree-skills.js")).refreshSkillsOfWorktrees(),
    },
    {
      tag: "harness-setup",
      failure: "threw",
      run: settingUp(async () => (await import("./jobs/harness.js")).setUpHarness(config)),
    },
    {
      tag: "harness-mcp",
      failure: "check threw",
      run: settingUp(async () => (await import("./jobs/harness.js")).registerHarnessMcps()),
    },
    {
      tag: "deps",
      failure: "check failed",
      async run() {
        const { dependencyCheckInput, runBootDependencyCheck } = await import(
          "../api/machine/dependencies/check.js"
        );
        await runBootDependencyCheck(dependencyCheckInput(config), { isSettingUp: true });
        await Promise.all(setUps);
        await runBootDependencyCheck(dependencyCheckInput(config));
      },
    },
    {
      tag: "docs-prewarm",
      failure: "failed",
      run: async () => (await import("./jobs/docs-prewarm.js")).backfillDocsPrewarm(config),
    },
    {
      tag: "backfill-skerrow",
      failure: "backfill threw",
      run: async () => (await import("./jobs/skerrow-memory.js")).backfillSkerrowMemory(config),
    },
    {
      tag: "usage",
      failure: "activity backfill failed",
      afterMs: 60_000,
      run: async () => (await import("../agents/usage/activity-backfill.js")).runActivityBackfill(),
    },
  ];
}
