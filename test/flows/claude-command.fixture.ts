import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import { freePort, isAlive, makeRepo, openPlace, type Place, type PlaceOptions } from "../bench/index.js";

/** A project "site" in a place whose server any command may start, and that ends with the place. */
export async function openDesk(options: PlaceOptions & { repoAt?: string } = {}) {
  const place = openPlace({ ...options, apply: true });
  const repo = await makeRepo({ place });
  const port = await freePort();
  const config = await loadConfig();
  const { writeConfigKey } = await import("../../server/store/write-config-key.js");
  await writeConfigKey("port", port);
  const stores = createServerContext({ ...config, port });
  await stores.registry.add(repo, "Site");
  place.onClose(() => endServer(place));
  const board = await stores.getBoardManager("site");
  const sessions = await stores.getSessionManager("site");
  return { place, repo, port, stores, board, sessions, cards: () => board.getCards() };
}

export function serverPid(place: Place): number | null {
  try {
    return JSON.parse(readFileSync(join(place.dataDir, "owner.json"), "utf8")).pid;
  } catch {
    return null;
  }
}

/** Ends a server that a command started, as a crash does. */
export async function endServer(place: Place): Promise<void> {
  const pid = serverPid(place);
  if (pid === null || !isAlive(pid)) return;
  process.kill(pid, "SIGKILL");
  while (isAlive(pid)) await new Promise((resolve) => setTimeout(resolve, 20));
}
