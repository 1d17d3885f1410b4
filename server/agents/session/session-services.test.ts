import { mkdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { loadConfig } from "../../store/config.js";
import { SessionManager } from "../../store/sessions/session-manager.js";
import { agentProjectDir } from "../conversation/find-conversation.js";
import { listAllCards } from "./list-all-cards.js";
import {
  agentReadiness,
  contextWarning,
  stopSessionIdWatcher,
  watchAgentSessionId,
} from "./prompt-delivery.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

/** Stores a conversation where the agent keeps those of the sandbox's home folder. */
async function keepConversation(id: string, tokens = 0, ageMs = 0): Promise<void> {
  const folder = await agentProjectDir(sandbox.home);
  mkdirSync(folder, { recursive: true });
  const file = join(folder, `${id}.jsonl`);
  writeFileSync(file, `${JSON.stringify({ message: { usage: { cache_read_input_tokens: tokens } } })}\n`);
  const time = (Date.now() - ageMs) / 1000;
  utimesSync(file, time, time);
}

it.each([
  ["a small conversation", 399_999, undefined, null],
  ["a large one", 400_000, undefined, { tokens: 400_000 }],
  ["one that the user wants to go on with", 599_999, 400_000, null],
  ["one that has grown since", 600_000, 400_000, { tokens: 600_000 }],
])("decides whether to warn of %s: %s tokens", async (_, tokens, contextDismissedAt, expected) => {
  await keepConversation("c1", tokens);
  const record = { claudeSessionId: "c1", workspacePath: sandbox.home, contextDismissedAt };
  expect(await contextWarning(record, true)).toEqual(expected);
  expect(await contextWarning(record, false)).toBeNull();
});

it("asks another agent whether it can run, and remembers a yes for a minute but a no only for some seconds", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const ask = () => agentReadiness({ id: "cursor", bin: "cursor-agent" });
  steerAgent(sandbox.agentDir, { signedIn: false }, "cursor-agent");
  expect(await ask()).toBe("not-authenticated");
  steerAgent(sandbox.agentDir, { signedIn: true }, "cursor-agent");
  expect(await ask()).toBe("not-authenticated");
  vi.setSystemTime(Date.now() + 5_000);
  expect(await ask()).toBe("ready");
  rmSync(join(sandbox.binDir, "cursor-agent"));
  vi.setSystemTime(Date.now() + 5_000);
  expect(await ask()).toBe("ready");
  vi.setSystemTime(Date.now() + 60_000);
  expect(await ask()).toBe("not-installed");
  expect(await agentReadiness({ id: "claude", bin: "none" })).toBe("ready");
});

it("records the newest conversation as a session's own, unless the watch was stopped", async () => {
  mkdirSync(join(sandbox.dataDir, "projects", "site"), { recursive: true });
  const sessions = new SessionManager("site");
  for (const card of ["a", "b"]) {
    await sessions.create(card, sandbox.home);
    watchAgentSessionId(card, sandbox.home, sessions);
  }
  stopSessionIdWatcher("b");
  await keepConversation("older", 0, 60_000);
  await keepConversation("newer");
  await vi.waitUntil(async () => (await sessions.get("a"))?.claudeSessionId);
  expect((await sessions.get("a"))?.claudeSessionId).toBe("newer");
  expect((await sessions.get("b"))?.claudeSessionId).toBeNull();
});

it("lists the cards of all projects, including those in local files", async () => {
  const context = createServerContext(await loadConfig());
  for (const name of ["One", "Two"]) {
    await context.registry.add("", name);
    const board = await context.getBoardManager(name.toLowerCase());
    const input = { title: name, prompt: "", isolation: "direct", baseRef: "main" } as const;
    await board.createCard({ ...input, columnId: "backlog" });
  }
  expect(new Set((await listAllCards(context)).map((card) => card.title))).toEqual(new Set(["One", "Two"]));
});
