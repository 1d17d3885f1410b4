import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { updateConfig } from "../../server/store/config.js";
import { freePort, isAlive, makeRepo, openPlace, type Place } from "../bench/index.js";

/** Opens a place with a project "site". Any command may start the server there, which ends with the place. */
export async function openDesk() {
  const place = openPlace({ apply: true });
  place.onClose(() => endServer(place));
  const repo = await makeRepo({ place });
  const port = await freePort();
  const config = await updateConfig((settings) => {
    settings.port = port;
  });
  const stores = createServerContext(config);
  await stores.registry.add(repo, "Site");
  const board = await stores.getBoardManager("site");
  return { place, repo, port, stores, cards: () => board.getCards() };
}

/** Returns the server's process id. Null if none was started. */
export function serverPid(place: Place): number | null {
  try {
    return JSON.parse(readFileSync(join(place.dataDir, "owner.json"), "utf8")).pid;
  } catch {
    return null;
  }
}

/** Kills the server, like a crash. */
export async function endServer(place: Place): Promise<void> {
  const pid = serverPid(place);
  if (pid === null || !isAlive(pid)) return;
  process.kill(pid, "SIGKILL");
  while (isAlive(pid)) await sleep(20);
}
