import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { updateConfig } from "../../server/store/config.js";
import { freePort, isAlive, makeRepo, openSandbox, type Sandbox } from "../bench/index.js";

/** Opens a sandbox with a project "site". Any command may start the server there, which ends with the sandbox. */
export async function openDesk() {
  const sandbox = openSandbox({ apply: true });
  sandbox.onClose(() => endServer(sandbox));
  const repo = await makeRepo({ sandbox });
  const port = await freePort();
  const config = await updateConfig((settings) => {
    settings.port = port;
  });
  const stores = createServerContext(config);
  await stores.registry.add(repo, "Site");
  const board = await stores.getBoardManager("site");
  return { sandbox, repo, port, stores, cards: () => board.getCards() };
}

/** Returns the server's process id. Null if none was started. */
export function serverPid(sandbox: Sandbox): number | null {
  try {
    return JSON.parse(readFileSync(join(sandbox.dataDir, "owner.json"), "utf8")).pid;
  } catch {
    return null;
  }
}

/** Kills the server, like a crash. */
export async function endServer(sandbox: Sandbox): Promise<void> {
  const pid = serverPid(sandbox);
  if (pid === null || !isAlive(pid)) return;
  process.kill(pid, "SIGKILL");
  while (isAlive(pid)) await sleep(20);
}
