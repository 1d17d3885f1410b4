/*
 * Checks what typing into a card's terminal does to its column and session state, using real
 * stores in a sandbox. Each test starts with a new context and two projects, one of them with an
 * unreadable sessions file. Revival runs in the background and returns no promise, so the tests
 * poll for its result or wait for the card's lock.
 */
import { writeFileSync } from "node:fs";
import { beforeEach, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import type { SessionState } from "../../common/records/session.js";
import { openSandbox } from "../../test/bench/index.js";
import { withCardLock } from "../agents/session/card-lock.js";
import type { OpenedContext } from "../boot/create-server-context.js";
import { createServerContext } from "../boot/create-server-context.js";
import { getProjectSessionsPath } from "../store/paths.js";
import { reviveOnTerminalInput } from "./revive-session.js";

let ctx: OpenedContext;

beforeEach(async () => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  // No agent runs in these tests, and typing into a terminal that isn't alive is ignored.
  ctx.terminalManager.isAlive = () => true;
  await ctx.registry.add("", "Damaged");
  // A lone brace isn't valid JSON, so reading this project's sessions fails while the card is
  // looked up.
  writeFileSync(getProjectSessionsPath("damaged"), "{");
  await ctx.registry.add("", "Site");
});

async function addCard(columnId: string, state: SessionState): Promise<string> {
  const board = await ctx.getBoardManager("site");
  const input = { title: "", prompt: "", isolation: "worktree", baseRef: "main" } as const;
  const { id } = await board.createCard({ ...input, columnId });
  const sessions = await ctx.getSessionManager("site");
  await sessions.create(id, "");
  await sessions.setState(id, state);
  return id;
}

async function columnAndState(id: string) {
  const card = await (await ctx.getBoardManager("site")).getCard(id);
  return [card?.columnId, (await (await ctx.getSessionManager("site")).get(id))?.state];
}

it("finds a card even if another project can't be read", async () => {
  const id = await addCard("review", "paused");
  reviveOnTerminalInput(ctx)(id);
  await expect.poll(() => columnAndState(id)).toEqual(["in-progress", "running"]);
});

it("leaves a card in Done that is completed while the user types", async () => {
  const id = await addCard("review", "review");
  // Holds the lock for 50 ms, during which the revival below has to wait. The check after the
  // pause proves that it hasn't changed anything yet.
  const completing = withCardLock(id, async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(await columnAndState(id)).toEqual(["review", "review"]);
    await (await ctx.getBoardManager("site")).moveCard(id, "done");
    await (await ctx.getSessionManager("site")).setState(id, "completed");
  });
  // Call this without the card's lock, as the server does when the user types.
  reviveOnTerminalInput(ctx)(id);
  await completing;
  // Takes the lock once more, so that the waiting revival has had its turn. It finds the state
  // "completed", which is neither "review" nor "paused", and leaves the card alone.
  await withCardLock(id, async () => undefined);
  expect(await columnAndState(id)).toEqual(["done", "completed"]);
});
