import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import type { SessionState } from "../../common/records/session.js";
import { makeRepo, openSandbox, type Sandbox } from "../../test/bench/index.js";
import { createCard } from "../agents/cards/create-card.js";
import { moveWithSession } from "../agents/cards/move-with-session.js";
import { withCardLock } from "../agents/session/card-lock.js";
import { startSession } from "../agents/session/start-session.js";
import { createTmuxSession, killTmuxServer, tmuxSocket } from "../agents/terminal/tmux.js";
import type { ServerContext } from "../api/context.js";
import { getOpenStartsPath, getProjectSessionsPath } from "../store/paths.js";
import { openStarts } from "../store/sessions/open-starts.js";
import { checkpointRunningSessions } from "./checkpoint.js";
import { createServerContext } from "./create-server-context.js";
import { reattachTmuxSessions, restartInterruptedStarts } from "./recovery.js";

let sandbox: Sandbox;
let ctx: ServerContext;
let lines: unknown[];

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  sandbox.onClose(() => ctx.terminalManager.killAll());
  lines = [];
  vi.spyOn(console, "error").mockImplementation((line) => lines.push(line));
  await ctx.registry.add(sandbox.home, "Site");
});

/** Creates a session as an earlier server left it, with or without its agent. */
async function leaveSession(id: string, state: SessionState, { folder = sandbox.tmpDir, lives = true } = {}) {
  const sessions = await ctx.getSessionManager("site");
  await sessions.create(id, folder);
  await sessions.setTmuxSocket(id, tmuxSocket(id));
  await sessions.setState(id, state);
  if (lives) await createTmuxSession(tmuxSocket(id), sandbox.tmpDir, "sleep", ["60"], process.env);
}

it("finds the agents that are still running, and changes nothing else about them", async () => {
  await leaveSession("a1", "running");
  await leaveSession("a2", "review", { folder: join(sandbox.root, "gone") });
  await leaveSession("a3", "running", { lives: false });
  await leaveSession("a4", "completed");
  await leaveSession("a5", "review", { lives: false });
  const sessions = await ctx.getSessionManager("site");
  const attach = vi.spyOn(ctx.terminalManager, "attachExisting");
  await reattachTmuxSessions(ctx);

  expect(ctx.terminalManager.list().sort()).toEqual(["a1", "a2"]);
  // The server uses the project's folder if the agent's own folder is gone.
  expect(attach).toHaveBeenCalledWith("a2", tmuxSocket("a2"), { cwd: sandbox.home });
  const left = Object.values(await sessions.list()).map(({ taskId, state, interruptedAt }) => [
    taskId,
    state,
    interruptedAt !== undefined,
  ]);
  expect(left).toEqual([
    ["a1", "running", false],
    ["a2", "review", false],
    ["a3", "running", true],
    ["a4", "completed", false],
    ["a5", "review", false],
  ]);
});

it("finds the agents of other projects if one project is damaged", async () => {
  await leaveSession("a1", "running");
  const { id } = await ctx.registry.add("", "Another");
  mkdirSync(join(sandbox.dataDir, "projects/another"), { recursive: true });
  writeFileSync(getProjectSessionsPath("another"), "{");
  await checkpointRunningSessions(ctx);
  await reattachTmuxSessions(ctx);
  expect(ctx.terminalManager.isAlive("a1")).toBe(true);
  const reason = `${getProjectSessionsPath("another")} exists but could not be read; refusing to overwrite it.`;
  expect(lines.filter((line) => String(line).includes(id))).toEqual([
    `[restart-recovery] checkpoint project ${id} failed: ${reason}`,
    `[tmux-reattach] ${id} failed: ${reason}`,
  ]);
});

it("doesn't consider an agent finished if it ends together with the server", async () => {
  for (const id of ["a1", "a2"]) await leaveSession(id, "running");
  await reattachTmuxSessions(ctx);
  const stateOf = async (id: string) => (await (await ctx.getSessionManager("site")).get(id))?.state;
  await killTmuxServer(tmuxSocket("a1"));
  await expect.poll(() => stateOf("a1")).not.toBe("running");
  ctx.isClosing = true;
  await killTmuxServer(tmuxSocket("a2"));
  await expect.poll(() => ctx.terminalManager.isAlive("a2")).toBe(false);
  await withCardLock("a2", async () => undefined);
  expect(await stateOf("a2")).toBe("running");
});

it("starts cards whose agents the last server hadn't started yet, or moves them back", async () => {
  await ctx.registry.add(await makeRepo(), "Shop");
  const board = await ctx.getBoardManager("shop");
  const sessions = await ctx.getSessionManager("shop");
  const input = { title: "", prompt: "until: never", columnId: "backlog", baseRef: "main" };
  const add = async () => (await createCard(ctx, { slug: "shop", origin: "form", card: input })).id;
  const [started, refused] = [await add(), await add()];
  const spawn = vi.spyOn(ctx.terminalManager, "spawn").mockRejectedValue(new Error("The server ends."));
  ctx.isClosing = true;
  for (const cardId of [started, refused]) {
    await expect(startSession(ctx, { slug: "shop", cardId })).rejects.toThrow("The server ends.");
    // Put the card where a killed server would have left it.
    await moveWithSession(board, cardId, "in-progress");
  }
  ctx.isClosing = false;
  spawn.mockRestore();
  await board.updateCard(refused, { agent: "gone" });

  await restartInterruptedStarts(ctx);
  const placeOf = async (id: string) => [
    (await board.getCard(id))?.columnId,
    (await sessions.get(id))?.state,
  ];
  expect(await placeOf(started)).toEqual(["in-progress", "running"]);
  expect(await placeOf(refused)).toEqual(["backlog", undefined]);
  expect(await openStarts()).toEqual([]);

  // Starting a card must work even if the records of interrupted starts are damaged.
  writeFileSync(getOpenStartsPath(), "{");
  await board.updateCard(refused, { agent: "claude" });
  expect(await startSession(ctx, { slug: "shop", cardId: refused })).toMatchObject({ state: "running" });
});

it("changes nothing once the server closes", async () => {
  await leaveSession("a1", "running");
  await reattachTmuxSessions(ctx, AbortSignal.abort());
  expect(ctx.terminalManager.list()).toEqual([]);
});
