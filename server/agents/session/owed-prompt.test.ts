import { mkdirSync, writeFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { installAgentHooks, settingsLocalPath } from "../agent/agent-hooks.js";
import { getSessionContext } from "./card-session.js";
import { deliverPrompts, messageAgent } from "./owed-prompt.js";

vi.mock("./prompt-delivery.js", async (original) => ({
  ...(await original<typeof import("./prompt-delivery.js")>()),
  deliverPendingPrompt: async () => true,
}));

it.each([
  ["Claude, whose hooks will tell", "claude", true, true],
  ["Claude with settings that could not be changed", "claude", false, undefined],
  ["an agent without hooks", "cursor", true, undefined],
])(
  "decides whether to wait until the agent reports its first turn: %s",
  async (_, agent, hasHooks, expected) => {
    const { home } = openSandbox({ apply: true });
    const ctx = createServerContext(defaultConfig());
    const project = await ctx.registry.add("", "Site");
    const { board, sessions } = await getSessionContext(ctx, "site", project, "");
    const card = {
      title: "Login",
      prompt: "",
      columnId: "in-progress",
      isolation: "direct",
      baseRef: "",
    } as const;
    const { id: cardId } = await wholeBoard(board).createCard({ ...card, agent });
    mkdirSync(`${home}/.claude`, { recursive: true });
    if (hasHooks) await installAgentHooks(home, { source: "site", taskId: cardId });
    else writeFileSync(settingsLocalPath(home), "{ 'hooks' 'ingest'");
    const record = await sessions.create(cardId, home);
    await sessions.writeSessions({ [cardId]: { ...record, awaitingFirstTurn: true } });

    await deliverPrompts(ctx, { cardId, board, sessions });
    expect((await sessions.get(cardId))?.awaitingFirstTurn).toBe(expected);
  },
);

it.each([
  ["an agent without hooks works from then on", null, "running"],
  ["Claude's hooks say so themselves", "c0ffee", "review"],
])("starts a turn when a running agent gets a text: %s", async (_, conversation, state) => {
  const { home } = openSandbox({ apply: true });
  const { terminalManager, getSessionManager, registry } = createServerContext(defaultConfig());
  await registry.add("", "Site");
  const sessions = await getSessionManager("site");
  await sessions.create("a1b2c", home);
  if (conversation) await sessions.setClaudeSession("a1b2c", conversation);
  await sessions.endTurn("a1b2c", "review");
  vi.spyOn(terminalManager, "isAlive").mockReturnValue(true);
  expect(await messageAgent({ terminalManager }, { cardId: "a1b2c", sessions }, "Resolve it.")).toBe(true);
  await expect.poll(async () => (await sessions.get("a1b2c"))?.state).toBe(state);
});
