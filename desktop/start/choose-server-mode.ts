import { findLiveOwner, type OwnerRecord, ServerOwnershipError } from "../../server/boot/ownership.js";
import { CHECKPOINT_CAP_MS, KILL_GRACE_MS, OLD_SERVER_LIMIT_MS } from "../../server/boot/shut-down.js";
import { isPortFree } from "../../server/lib/is-port-free.js";
import { wait } from "../../server/lib/wait.js";
import { findFreePort, probeOwnerHealth, probeServerHealth } from "./probes.js";

/** How long the application waits until its own server has shut down. */
export const EMBEDDED_SHUTDOWN_CAP_MS = CHECKPOINT_CAP_MS + KILL_GRACE_MS + 3_000;
const RETRY_MS = 200;

export interface ServerChoice {
  mode: "join" | "boot";
  port: number;
}

export interface ServerProbes {
  findOwner(): Promise<Pick<OwnerRecord, "pid" | "port"> | null>;
  probeOwner(port: number): ReturnType<typeof probeOwnerHealth>;
  isFree(port: number): Promise<boolean>;
  probePort(port: number): ReturnType<typeof probeServerHealth>;
  findFree(port: number): Promise<number>;
  wait(ms: number): Promise<void>;
}

const realProbes: ServerProbes = {
  findOwner: findLiveOwner,
  probeOwner: (port) => probeOwnerHealth(port),
  isFree: isPortFree,
  probePort: (port) => probeServerHealth(port),
  findFree: findFreePort,
  wait,
};

/** Returns whether this machine's server is already running, and the port to join it or to start it on. */
export async function chooseServerMode(port: number, probes = realProbes): Promise<ServerChoice> {
  for (let waitedMs = 0; ; waitedMs += RETRY_MS) {
    const choice = await checkOnce(port, probes);
    if (choice !== "closing") return choice;
    if (waitedMs >= OLD_SERVER_LIMIT_MS) throw portTaken(port);
    await probes.wait(RETRY_MS);
  }
}

async function checkOnce(port: number, probes: ServerProbes): Promise<ServerChoice | "closing"> {
  const owner = await probes.findOwner();
  if (owner) {
    const health = await probes.probeOwner(owner.port);
    if (health === "closing") return health;
    if (!health) {
      // If the owner has changed since the first check, its server was just ending. Return "closing", so that the
      // caller checks again.
      if ((await probes.findOwner())?.pid !== owner.pid) return "closing";
      throw new ServerOwnershipError(owner);
    }
    return { mode: "join", port: owner.port };
  }
  if (await probes.isFree(port)) return { mode: "boot", port };
  switch (await probes.probePort(port)) {
    case "closing":
      return "closing";
    case "voxbury":
      return { mode: "join", port };
    case "foreign":
      return { mode: "boot", port: await probes.findFree(port) };
    default:
      throw portTaken(port);
  }
}

function portTaken(port: number): ServerOwnershipError {
  const message =
    `A plenara from before v2.25 (or an unresponsive process) is already using port ${port}. ` +
    'Quit it, or change "port" in ~/.plenara/config.json.';
  return new ServerOwnershipError({ pid: null, port, message });
}
