import { clearRemovedWorktrees } from "../../agents/worktrees/removed-worktrees.js";
import type { ServerContext } from "../../api/context.js";
import { accountUsage } from "../../api/machine/account/usage-store.js";
import { readPrefs } from "../../api/machine/claude-update/prefs.js";
import { getStatus } from "../../api/machine/claude-update/status.js";
import { followReviews } from "../../cowork/chips/build/follow-reviews.js";
import { clearLostEnhancements } from "../../integrations/task-sources/enhance-cards.js";
import { wait } from "../../lib/wait.js";
import { importProjectFeedback } from "../../sites/reviews/arrival/import-project-feedback.js";
import { checkStudioDeploys, settleStudioDeploys } from "../../sites/studio/follow-deploys.js";
import { keepSeenBoard, keepSharedBoard, sendWaitingCards } from "./keep-shared-board.js";
import { sweepLeftOvers } from "./left-overs.js";
import type { Pass, ProjectPass } from "./pass.js";
import { recordMergedWork } from "./record-merged-work.js";
import { type Pace, Rhythm } from "./rhythm.js";
import { reconcileSessions } from "./sessions/reconcile-sessions.js";
import { followSilence } from "./stood-still.js";
import { tidyWorktrees } from "./worktrees/tidy-worktrees.js";

const FULL_PASS_EVERY_TICKS = 60;
const LATE_CARDS_EVERY_TICKS = 6;
const SEEN_BOARD_EVERY_TICKS = 12;
/**
 * How often to check sessions in Review on a shared board. Once a minute is enough, because they only wait for their
 * user.
 */
const WAITING_EVERY_TICKS = 12;
const TMUX_BUFFERS_EVERY_TICKS = 12;
const LANDED_CHECK_EVERY_TICKS = 60;
const FEEDBACK_EVERY_TICKS = 6;
const DEPLOYS_EVERY_TICKS = 6;
const SILENCE_EVERY_TICKS = 36;
const CHIP_REVIEWS_EVERY_TICKS = 60;
/** About seven hours. */
const REMOVED_EVERY_TICKS = 5_000;

const MACHINE_STEPS: readonly (Pace & { run(pass: Pass): unknown })[] = [
  { name: "buffers", run: ({ ctx }) => saveBuffers(ctx, { isInTmux: false }) },
  // Save terminals in tmux less often, because tmux has their output too, and it is saved at once when an agent ends.
  {
    name: "tmux-buffers",
    first: TMUX_BUFFERS_EVERY_TICKS,
    every: TMUX_BUFFERS_EVERY_TICKS,
    run: ({ ctx }) => saveBuffers(ctx, { isInTmux: true }),
  },
  { name: "sleep", run: ({ ctx }) => ctx.timeAutoLog.followClock() },
  {
    name: "silence",
    first: SILENCE_EVERY_TICKS,
    every: SILENCE_EVERY_TICKS,
    run: ({ ctx }) => followSilence(ctx),
  },
  { name: "focus", run: followFocusSessions },
  { name: "left-overs", every: FULL_PASS_EVERY_TICKS, run: sweepLeftOvers },
  { name: "deploys", every: DEPLOYS_EVERY_TICKS, run: followStudioDeploys },
  { name: "worktrees", run: tidyWorktrees },
  {
    name: "removed-worktrees",
    first: FULL_PASS_EVERY_TICKS,
    every: REMOVED_EVERY_TICKS,
    run: ({ aside }) => aside("all", () => clearRemovedWorktrees()),
  },
  { name: "agent-update", run: checkForAgentUpdate },
  {
    name: "chip-reviews",
    first: CHIP_REVIEWS_EVERY_TICKS,
    every: CHIP_REVIEWS_EVERY_TICKS,
    run: ({ ctx, aside }) => aside("reviews", () => followReviews(ctx)),
  },
  { name: "account-usage", run: () => accountUsage.refresh() },
];

const PROJECT_STEPS: readonly (Pace & { run(pass: ProjectPass): unknown })[] = [
  {
    name: "all-sessions",
    track: "sessions",
    every: FULL_PASS_EVERY_TICKS,
    run: (pass) => reconcileSessions(pass, { all: true }),
  },
  {
    name: "waiting-sessions",
    track: "sessions",
    first: WAITING_EVERY_TICKS,
    every: WAITING_EVERY_TICKS,
    run: (pass) => reconcileSessions(pass, { all: false, isWaiting: true }),
  },
  // Must be the last step on its track. It is due at every tick, so a later one would never run.
  { name: "active-sessions", track: "sessions", run: (pass) => reconcileSessions(pass, { all: false }) },
  {
    name: "landed-work",
    first: LANDED_CHECK_EVERY_TICKS,
    every: LANDED_CHECK_EVERY_TICKS,
    run: recordMergedWork,
  },
  // Runs only once, to clean up after a server that was killed.
  { name: "enhancements", every: Number.POSITIVE_INFINITY, run: clearEnhancements },
  {
    name: "hours",
    every: Number.POSITIVE_INFINITY,
    run: async ({ ctx, project: { slug } }) => ctx.timeAutoLog.goOn(slug, await ctx.getBoardManager(slug)),
  },
  { name: "late-cards", every: LATE_CARDS_EVERY_TICKS, run: sendWaitingCards },
  { name: "shared-board", every: FULL_PASS_EVERY_TICKS, run: keepSharedBoard },
  {
    name: "seen-board",
    track: "shared-board",
    first: SEEN_BOARD_EVERY_TICKS,
    every: SEEN_BOARD_EVERY_TICKS,
    run: keepSeenBoard,
  },
  { name: "feedback", first: FEEDBACK_EVERY_TICKS, every: FEEDBACK_EVERY_TICKS, run: importProjectFeedback },
];

/**
 * How long the caller waits for a pass. Must be shorter than the time between two passes, otherwise slow work would
 * delay the next pass.
 */
const LONGEST_PASS_MS = 4_000;

const rhythms = new WeakMap<ServerContext, Rhythm>();

/**
 * Runs one maintenance pass, which makes the stored data match what is really running. Steps and projects don't wait
 * for each other. Work that takes longer than a pass continues in the background, and the next pass doesn't start it
 * again.
 */
export async function runMaintenanceTick(
  ctx: ServerContext,
  signal: AbortSignal = new AbortController().signal,
  { longestMs = LONGEST_PASS_MS } = {},
): Promise<void> {
  const rhythm = rhythms.get(ctx) ?? new Rhythm();
  rhythms.set(ctx, rhythm);
  rhythm.tick();
  const work: Promise<void>[] = [];
  const passOf = ({ name, track = name }: Pace): Pass => ({
    ctx,
    signal,
    aside: (subject, task) => void work.push(rhythm.alone(`${track}: ${subject}`, task)),
  });
  for (const step of MACHINE_STEPS) work.push(rhythm.run(step, "", () => step.run(passOf(step))));
  for (const project of await ctx.registry.listWithSlugs().catch(() => [])) {
    for (const step of PROJECT_STEPS) {
      work.push(rhythm.run(step, project.slug, () => step.run({ ...passOf(step), project })));
    }
  }
  await Promise.race([allOf(work), wait(longestMs, { unref: true })]);
}

/** Waits for all work, including work that is added in the meantime. */
async function allOf(work: readonly Promise<void>[]): Promise<void> {
  for (const part of work) await part;
}

async function followStudioDeploys({ ctx, aside }: Pass): Promise<void> {
  await settleStudioDeploys(ctx);
  aside("live checks", () => checkStudioDeploys(ctx));
}

async function clearEnhancements({ ctx, project }: ProjectPass): Promise<void> {
  await clearLostEnhancements(await ctx.getBoardManager(project.slug));
}

async function saveBuffers(
  { terminalManager }: ServerContext,
  { isInTmux }: { isInTmux: boolean },
): Promise<void> {
  const ids = terminalManager.list().filter((id) => terminalManager.isInTmux(id) === isInTmux);
  await Promise.all(ids.map((id) => terminalManager.saveBufferToDisk(id)));
}

async function followFocusSessions({ ctx }: Pass): Promise<void> {
  const manager = await ctx.getFocusManager();
  await Promise.allSettled([manager.refreshTimeEntries(), manager.sweepTrackedCards()]);
}

async function checkForAgentUpdate(): Promise<void> {
  if ((await readPrefs()).autoCheckEnabled) await getStatus();
}
