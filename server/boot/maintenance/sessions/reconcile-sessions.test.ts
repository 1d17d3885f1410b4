import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { Board } from "../../../../common/records/board.js";
import { agentEvent, agentLog, git, isAlive, steerAgent } from "../../../../test/bench/index.js";
import { withCardLock } from "../../../agents/session/card-lock.js";
import { ingestHookEvent } from "../../../agents/session/hook-events.js";
import { startSession } from "../../../agents/session/start-session.js";
import { createTmuxSession, tmuxSocket } from "../../../agents/terminal/tmux.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { type MaintenanceSite, openMaintenanceSite, slug } from "../maintenance.fixture.js";
import { runMaintenanceTick } from "../tick.js";

let site: MaintenanceSite;

beforeEach(async () => {
  site = await openMaintenanceSite();
});

/** Creates a card whose agent runs in a terminal of this server. */
async function startAgent(): Promise<{ id: string; pid: number }> {
  const id = await site.addCard();
  await site.addSession(id, "running");
  const before = agentLog(site.sandbox.agentDir).length;
  await site.ctx.terminalManager.spawn(id, "claude", [], { cwd: site.repo, useTmux: true });
  const starts = () =>
    agentLog(site.sandbox.agentDir)
      .slice(before)
      .filter(({ event }) => event === "ready");
  await expect.poll(starts, { timeout: 30_000 }).toHaveLength(1);
  return { id, pid: starts()[0]?.pid ?? 0 };
}

describe("agents and their board", () => {
  it("lets agents work while the board is damaged, and then ends only the one whose card is gone", async () => {
    const [kept, gone] = [await startAgent(), await startAgent()];
    const path = getProjectBoardPath(slug);
    const board: Board = JSON.parse(readFileSync(path, "utf8"));
    writeFileSync(path, "{");
    await site.tick(2);
    writeFileSync(path, JSON.stringify({ ...board, cards: [] }));
    await site.tick(2);
    expect([isAlive(kept.pid), isAlive(gone.pid)]).toEqual([true, true]);

    writeFileSync(path, JSON.stringify({ ...board, cards: board.cards.filter(({ id }) => id !== gone.id) }));
    await site.tick(2);
    expect([isAlive(kept.pid), isAlive(gone.pid)]).toEqual([true, false]);
    expect([await site.record(kept.id), await site.record(gone.id)]).toEqual([
      expect.objectContaining({ taskId: kept.id }),
      null,
    ]);
  });

  it("ends no agent because of the old board on this machine while the team cloud is unavailable", async () => {
    const cloud = await site.joinCloud();
    const agent = await startAgent();
    const local = JSON.parse(readFileSync(getProjectBoardPath(slug), "utf8"));
    writeFileSync(getProjectBoardPath(slug), JSON.stringify({ ...local, cards: [{ id: "other" }] }));
    const { config } = site.ctx;
    const connected = config.cloud;
    for (const section of [
      { enabled: false, workersUrl: cloud.url, mcpTransport: "http" as const },
      { enabled: true, workersUrl: "https://other.test", mcpTransport: "http" as const },
    ]) {
      config.cloud = section;
      await site.ctx.evictBoardManager(slug);
      await site.tick(2);
    }
    // After the cloud is connected again, the server may still use the board that it opened in the meantime.
    config.cloud = connected;
    await site.tick(2);
    expect(isAlive(agent.pid)).toBe(true);

    await site.ctx.evictBoardManager(slug);
    cloud.projects.get(slug)?.cards.splice(0, 1, { id: "other", title: "Other" });
    await site.tick(2);
    expect(isAlive(agent.pid)).toBe(false);
  });
});

it.each([
  ["that a command started", false],
  ["of the last server that was not found at the start", true],
])("attaches an agent %s", async (_, isInterrupted) => {
  const id = await site.addCard();
  await site.addSession(id, "running");
  if (isInterrupted) await (await site.ctx.getSessionManager(slug)).markInterrupted(id);
  await createTmuxSession(tmuxSocket(id), site.repo, "sleep", ["60"], process.env);
  await site.tick(2);
  expect(site.ctx.terminalManager.isAlive(id)).toBe(true);
  expect([(await site.record(id))?.state, (await site.card(id))?.columnId]).toEqual([
    "running",
    "in-progress",
  ]);
});

it("deletes all records of cards that were completed long ago in one change, except those that are still needed", async () => {
  const { ctx, sandbox, repo } = site;
  const sessions = await ctx.getSessionManager(slug);
  const ids: string[] = [];
  for (let at = 0; at < 5; at++) ids.push(await site.addCard({ columnId: "done" }));
  const [again = "", working = "", withWork = ""] = ids;
  for (const id of ids) await site.addSession(id, "completed");
  const longAgo = new Date(Date.now() - 8 * 24 * 60 * 60_000).toISOString();
  const records = Object.entries(await sessions.list());
  await sessions.writeSessions(
    Object.fromEntries(records.map(([id, record]) => [id, { ...record, updatedAt: longAgo }])),
  );
  await git(repo, "worktree", "add", "--quiet", "--detach", join(sandbox.worktreeDir, withWork));
  // A card is started while the records are being checked.
  const removeEach = sessions.removeEach.bind(sessions);
  vi.spyOn(sessions, "removeEach").mockImplementationOnce(async (isToGo) => {
    await sessions.setState(again, "running");
    await removeEach(isToGo);
  });
  const changes = vi.spyOn(sessions, "withLock");
  await withCardLock(working, () => site.tick());
  expect(Object.keys(await sessions.list()).sort()).toEqual([again, working, withWork].sort());
  expect(changes).toHaveBeenCalledTimes(2);
});

it("updates sessions whose agents have ended, except those that may be resumed", async () => {
  const reviewed = await site.addCard({ autoReview: true });
  const interrupted = await site.addCard();
  for (const id of [reviewed, interrupted]) await site.addSession(id, "running");
  await (await site.ctx.getSessionManager(slug)).markInterrupted(interrupted);
  await site.tick();
  expect([(await site.record(reviewed))?.state, (await site.card(reviewed))?.columnId]).toEqual([
    "review",
    "review",
  ]);
  expect((await site.record(interrupted))?.state).toBe("running");
});

it("leaves a card in progress if it needs no review, even if its agent has ended by itself", async () => {
  const cardId = await site.addCard({ columnId: "backlog", prompt: "exit: 0", autoReview: false });
  await startSession(site.ctx, { slug, cardId });
  await expect.poll(async () => (await site.record(cardId))?.state, { timeout: 20_000 }).toBe("paused");
  await site.tick();
  expect((await site.card(cardId))?.columnId).toBe("in-progress");
});

it("leaves a finished card in Review, even if the hook has only moved the card so far", async () => {
  const id = await site.addCard({ autoReview: true });
  await site.addSession(id, "running");
  const { ctx } = site;
  const [board, sessions] = [await ctx.getBoardManager(slug), await ctx.getSessionManager(slug)];
  let letGo = () => {};
  const holding = sessions.withLock(() => new Promise<void>((resolve) => (letGo = resolve)));
  const hook = ingestHookEvent(sessions, board, { event: "Stop", taskId: id });
  await expect.poll(async () => (await site.card(id))?.columnId).toBe("review");

  ctx.terminalManager.isAlive = () => true;
  let checks = 0;
  ctx.terminalManager.isIdle = async () => {
    // The second check is the last one before anything is changed, so let the hook finish during it.
    if (++checks === 2) letGo();
    if (checks === 2) await hook;
    return false;
  };
  await site.tick();
  await holding;
  expect(checks).toBe(2);
  expect([(await site.record(id))?.state, (await site.card(id))?.columnId]).toEqual(["review", "review"]);
});

it("moves a card to Review even if its agent can't report, because the repository links to the user's settings", async () => {
  const { ctx, repo, sandbox } = site;
  const user = join(sandbox.home, ".claude/settings.json");
  writeFileSync(user, "{}");
  mkdirSync(join(repo, ".claude"));
  const way = relative(join(sandbox.worktreeDir, "card/.claude"), user);
  symlinkSync(way, join(repo, ".claude/settings.local.json"));
  await git(repo, "add", ".");
  await git(repo, "commit", "--quiet", "-m", "Add a link");
  steerAgent(sandbox.agentDir, { replyDelayMs: 0 });

  const cardId = await site.addCard({ columnId: "backlog", prompt: "Do it.", autoReview: true });
  await startSession(ctx, { slug, cardId });
  await agentEvent(sandbox.agentDir, "turn-end");
  await expect.poll(async () => (await site.record(cardId))?.awaitingFirstTurn).toBeUndefined();
  // Make the agent seem idle, as the terminal does once its screen hasn't changed for a while.
  ctx.terminalManager.isIdle = async () => true;
  await site.tick();
  expect((await site.card(cardId))?.columnId).toBe("review");
  expect((await site.record(cardId))?.state).toBe("review");
  expect(readFileSync(user, "utf8")).toBe("{}");
});

it("changes nothing about a card that is being started, or while the server closes", async () => {
  const id = await site.addCard();
  await site.addSession(id, "running");
  const before = await site.record(id);
  await withCardLock(id, () => site.tick());
  await runMaintenanceTick(site.ctx, AbortSignal.abort());
  expect(await site.record(id)).toEqual(before);
  await site.tick();
  expect((await site.record(id))?.state).toBe("paused");
});

it("completes a card whose agent has finished", async () => {
  steerAgent(site.sandbox.agentDir, { replyDelayMs: 0 });
  const id = await site.addCard({ autoComplete: true, isolation: "direct" });
  await site.addSession(id, "running");
  await site.ctx.terminalManager.spawn(id, "claude", [], { cwd: site.repo });
  site.ctx.terminalManager.isIdle = async () => true;
  await site.tick();
  await expect.poll(async () => (await site.card(id))?.columnId).toBe("done");
  expect((await site.record(id))?.state).toBe("completed");
});
