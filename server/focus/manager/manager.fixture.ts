import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { agentEvent, openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { focusTerminalId } from "./terminal-ids.js";

/** Opens a session in a plain folder, with the server's real manager. Its agents end with the test. */
export async function openFocus(fields: Partial<FocusSession> = {}) {
  const sandbox = openSandbox({ apply: true });
  const folder = join(sandbox.root, "notes");
  mkdirSync(folder);
  const server = await openServer();
  const { id } = await server.store.createFrom(fields.name ?? "", { workingProjectDir: folder, ...fields });
  const terminalId = focusTerminalId(id);
  return {
    ...server,
    sandbox,
    folder,
    id,
    terminalId,
    record: async () => {
      const session = await server.store.get(id);
      if (!session) throw new Error("The session is gone.");
      return session;
    },
    /** Starts the session's agent and waits until it is ready. */
    async begin() {
      await server.manager.spawn(id, "fresh");
      return agentEvent(sandbox.agentDir, "ready");
    },
    screen: () => server.terminal.screenText(terminalId),
  };
}

/** Opens the parts of a server that Focus needs. A second call acts as the next server after a crash. */
export async function openServer() {
  const ctx = createServerContext(defaultConfig());
  onTestFinished(() => ctx.terminalManager.killAll());
  const [store, manager, live] = await Promise.all([
    ctx.getFocusStore(),
    ctx.getFocusManager(),
    ctx.getFocusWorkspace(),
  ]);
  return { ctx, terminal: ctx.terminalManager, store, manager, live };
}
