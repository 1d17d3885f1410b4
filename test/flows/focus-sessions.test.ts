import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { FocusSession } from "../../common/records/focus-session.js";
import { killTmuxServer, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { focusTerminalId } from "../../server/focus/manager/terminal-ids.js";
import { FocusSessionStore } from "../../server/focus/store/focus-session-store.js";
import { mutate, query } from "../../server/lib/loopback-rpc.js";
import { agentEvent, isAlive, openSandbox, releaseAgent, startServer } from "../bench/index.js";
import { processesOf } from "../bench/processes.js";

/** Opens a sandbox with a folder for sessions. */
async function openFocusSandbox() {
  const sandbox = openSandbox({ apply: true });
  const folder = join(sandbox.home, "notes");
  mkdirSync(folder);
  const store = new FocusSessionStore();
  return {
    sandbox,
    store,
    addSession: async (fields: Partial<FocusSession> = {}) =>
      (await store.createFrom("", { workingProjectDir: folder, ...fields })).id,
    async serve() {
      const server = await startServer(sandbox);
      const call = (name: string, input: object) => mutate<unknown>(server.url, `focus.${name}`, input);
      return {
        server,
        spawn: (sessionId: string) => call("spawn", { sessionId, mode: "fresh" }),
        kill: (sessionId: string) => call("kill", { sessionId }),
        get: (sessionId: string) =>
          query<{ session: FocusSession; running: boolean }>(server.url, "focus.get", { sessionId }),
      };
    },
  };
}

it.each(["crash", "stop"])(
  "keeps the agent of an unsaved session after a %s of its server, but not the shell",
  async (end) => {
    const { sandbox, store, serve, addSession } = await openFocusSandbox();
    const blank = await addSession({ workingProjectDir: "" });
    const first = await serve();
    expect(await store.get(blank)).toBeNull();
    const id = await addSession({ frontloadedContext: "until: go" });
    await mutate(first.server.url, "focus.spawnShell", { sessionId: id });
    const shells = () =>
      processesOf(sandbox.root).filter(({ command }) => command.trim() === sandbox.env.SHELL);
    expect(shells()).toHaveLength(1);
    await first.spawn(id);
    const { pid } = await agentEvent(sandbox.agentDir, "turn");
    await (end === "crash" ? first.server.kill() : first.server.stop());
    await expect.poll(shells).toEqual([]);

    const next = await serve();
    expect(await next.get(id)).toMatchObject({ running: true, session: { saved: false } });
    releaseAgent(sandbox.agentDir, "go");
    expect(await agentEvent(sandbox.agentDir, "turn-end")).toMatchObject({ pid });
    await next.kill(id);
    expect(isAlive(pid)).toBe(false);
    expect(await next.get(id)).toMatchObject({ running: false, session: { activeTimeEntryId: null } });
  },
);

it("keeps a session whose agent ended together with the computer", async () => {
  const { sandbox, serve, addSession } = await openFocusSandbox();
  const first = await serve();
  const id = await addSession({ frontloadedContext: "until: go" });
  await first.spawn(id);
  await agentEvent(sandbox.agentDir, "turn");
  await first.server.kill();
  await killTmuxServer(tmuxSocket(focusTerminalId(id)));
  const { get } = await serve();
  expect(await get(id)).toMatchObject({
    ...{ running: false, canResume: true },
    session: { saved: true, activeTimeEntryId: null },
  });
});
