import type { ServerContext } from "../api/context.js";
import { type ListeningJob, stopWith } from "../http/start-jobs.js";
import { logFailure } from "../lib/log.js";
import { getPkgVersion } from "../lib/program.js";
import { galleryCheck } from "../sites/showcase/gallery-check.js";
import { cloudConfigOf, usableCloud } from "../store/cloud/platform-cloud-config.js";
import { PAGE_OPENED_MS } from "./start-up-jobs.js";

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;

/**
 * Returns jobs that start once the server listens. Some run only once, others are repeated until the server stops. A
 * job's module is only loaded when it runs, so that none of them delays the first response.
 */
export function listeningJobs(ctx: ServerContext): ListeningJob[] {
  const getCloud = () => usableCloud(cloudConfigOf(ctx.config));
  let isAttached = false;
  return [
    {
      tag: "tmux-reattach",
      failure: "failed",
      async run(signal) {
        const { restartInterruptedStarts, reattachTmuxSessions, resumeInterruptedSessions } = await import(
          "./recovery.js"
        );
        const { fillEmptyRecords } = await import("./jobs/worktree-records.js");
        const { undoInterruptedRemovals } = await import("../agents/worktrees/removed-worktrees.js");
        await fillEmptyRecords().catch((error: unknown) =>
          logFailure("worktree", "git's records of worktrees could not be looked at", error),
        );
        await undoInterruptedRemovals();
        try {
          await reattachTmuxSessions(ctx, signal).finally(() => {
            isAttached = true;
          });
          await resumeInterruptedSessions(ctx, signal);
        } finally {
          ctx.hasRecovered = true;
        }
        // Do this last, because creating the worktrees of interrupted starts can take minutes.
        await restartInterruptedStarts(ctx, signal);
      },
    },
    {
      tag: "maintenance",
      failure: "pass failed",
      everyMs: 5 * SECOND_MS,
      async run(signal) {
        // Wait until this server is connected to the agents. Before that, all of them seem to be dead.
        if (!isAttached) return;
        const { runMaintenanceTick } = await import("./maintenance/tick.js");
        await runMaintenanceTick(ctx, signal);
      },
    },
    {
      tag: "dna-retry",
      failure: "pass failed",
      afterMs: PAGE_OPENED_MS,
      everyMs: 10 * MINUTE_MS,
      async run(signal) {
        const { retryAllDesignSyncs } = await import("./maintenance/retry-design-syncs.js");
        await retryAllDesignSyncs(ctx, signal);
      },
    },
    {
      tag: "showcase",
      failure: "the team's gallery could not be looked at again",
      afterMs: 10 * SECOND_MS,
      everyMs: 10 * SECOND_MS,
      async run() {
        if (galleryCheck.isDue) await (await import("../sites/showcase/showcase.js")).keepGallery(ctx);
      },
    },
    {
      tag: "deploy",
      failure: "what old runs left could not be removed",
      afterMs: PAGE_OPENED_MS,
      run: async () => (await import("../sites/deploy/scratch.js")).removeStaleScratch(),
    },
    {
      tag: "audit",
      failure: "uploads failed to start",
      afterMs: PAGE_OPENED_MS,
      async run(signal) {
        const { startAuditUploads } = await import("../store/cloud/audit.js");
        stopWith(signal, startAuditUploads(ctx.getCloudConfig));
      },
    },
    {
      tag: "app-version",
      failure: "reports failed to start",
      afterMs: PAGE_OPENED_MS,
      async run(signal) {
        const { startAppVersionReports } = await import("./jobs/app-version.js");
        stopWith(signal, startAppVersionReports(getCloud, getPkgVersion()));
      },
    },
    {
      tag: "brand",
      failure: "refresh failed",
      afterMs: 5 * MINUTE_MS,
      everyMs: 5 * MINUTE_MS,
      run: async () => (await import("../store/brand/load-org-brand.js")).refreshOrgBrand(getCloud),
    },
    {
      tag: "brain-load",
      failure: "scheduler failed to start",
      afterMs: PAGE_OPENED_MS,
      async run(signal) {
        const { startScheduler } = await import("../cloud/brain-load/scheduler.js");
        if (!signal.aborted) stopWith(signal, startScheduler(ctx));
      },
    },
  ];
}
