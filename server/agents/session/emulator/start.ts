/*
 * Brings up the Docker container that emulates AWS for one card, and returns its port or the
 * reason why that failed. `ensureCardEmulator` lets callers for the same card wait for one
 * attempt, `startCardEmulator` turns exceptions into an error result, and `bringUp` tries the
 * cheapest way first: reuse, restart, then create. Which of these applies is read from Docker at
 * each attempt, so no state has to be kept between attempts. The steps of `bringUp` and `create`
 * can simply throw, because `startCardEmulator` catches it.
 */
import { errorMessage, log } from "../../../lib/log.js";
import { DOCKER_TIMEOUT_MS, type DockerResult, dockerHost, type EmulatorHost } from "./host.js";
import { CARD_LABEL, EMULATOR_LOG, emulatorName, linesOf, OWNER_LABEL, ROLE_LABEL } from "./labels.js";

const IMAGE = "floci/floci:2.6.0";
const INNER_PORT = 4566;
const HEALTH_PATH = "/_floci/health";
const PULL_TIMEOUT_MS = 600_000;
const READY_TIMEOUT_MS = 30_000;

export type EmulatorStart = { port: number; endpoint: string; container: string } | { error: string };

const pending = new Map<string, Promise<EmulatorStart>>();

/** Starts a card's AWS emulator. If several callers ask at once, they share one start. */
export function ensureCardEmulator(cardId: string, host = dockerHost()): Promise<EmulatorStart> {
  const running = pending.get(cardId);
  if (running) return running;
  // There is no await between looking up the promise and storing it, so two callers can't both
  // start. The entry is dropped when the attempt ends, so a later call asks Docker again instead
  // of getting an old port.
  const start = startCardEmulator(cardId, host).finally(() => pending.delete(cardId));
  pending.set(cardId, start);
  return start;
}

/**
 * Uses the card's running emulator, restarts a stopped one, or creates it. Never throws: the result contains the error.
 */
export async function startCardEmulator(cardId: string, host = dockerHost()): Promise<EmulatorStart> {
  const container = emulatorName(cardId);
  try {
    const { port, how } = await bringUp(cardId, container, host);
    log(EMULATOR_LOG, `card ${cardId}: ${how} ${container} on port ${port}`);
    return { port, endpoint: `http://localhost:${port}`, container };
  } catch (error) {
    log(EMULATOR_LOG, `card ${cardId}: ${errorMessage(error)}`);
    return { error: errorMessage(error) };
  }
}

interface Running {
  port: number;
  how: "reusing" | "restarted" | "started";
}

async function bringUp(cardId: string, name: string, host: EmulatorHost): Promise<Running> {
  if (host.platform === "win32") throw new Error("The AWS emulator is not available on Windows yet");
  const docker = (...args: string[]) => host.exec(args, DOCKER_TIMEOUT_MS);
  if ((await docker("version", "--format", "{{.Server.Version}}")).code !== 0) {
    throw new Error("Docker is not running or not installed");
  }

  // Without `-a`, `docker ps` lists only running containers. The role filter leaves out containers
  // that the emulator started itself, since the labels it is given for those include the card but
  // no role.
  const listed = async (...flags: string[]) => {
    const filters = [`label=${CARD_LABEL}=${cardId}`, `label=${ROLE_LABEL}=emulator`];
    const words = [...flags, ...filters.flatMap((filter) => ["--filter", filter])];
    const result = await docker("ps", ...words, "--format", "{{.Names}}");
    return linesOf(checked(result, "Could not list containers").stdout).includes(name);
  };
  if (await listed()) {
    const port = portOf(
      checked(await docker("port", name, `${INNER_PORT}`), `Could not read the port of ${name}`),
    );
    if (port) return { port, how: "reusing" };
  } else if ((await listed("-a")) && (await docker("start", name)).code === 0) {
    // A failure to read the port isn't checked here: empty output becomes 0, for which `portOf`
    // returns null, and the container is made anew.
    const port = portOf(await docker("port", name, `${INNER_PORT}`));
    if (port && (await isReady(port, host))) return { port, how: "restarted" };
  }
  return { port: await create(cardId, name, host), how: "started" };
}

async function create(cardId: string, name: string, host: EmulatorHost): Promise<number> {
  const docker = (...args: string[]) => host.exec(args, DOCKER_TIMEOUT_MS);
  const remove = () => docker("rm", "-f", "-v", name);
  // A container that still has this name would make `docker run` fail. Having none to remove is
  // fine, so the result is ignored.
  await remove();
  if ((await docker("image", "inspect", IMAGE)).code !== 0) {
    checked(await host.exec(["pull", IMAGE], PULL_TIMEOUT_MS), `Could not pull ${IMAGE}`);
  }
  const labels = [`${CARD_LABEL}=${cardId}`, `${OWNER_LABEL}=${host.owner}`];
  const network = await docker("network", "create", ...labels.flatMap((label) => ["--label", label]), name);
  // The network outlives the container that was removed above, so finding it there is no failure.
  if (!network.stderr.includes("already exists")) checked(network, `Could not create network ${name}`);

  const run = async () => {
    const port = await host.freePort().catch((error) => {
      throw new Error(`Could not find a free port: ${errorMessage(error)}`);
    });
    return { port, result: await docker(...emulatorRunArgs(cardId, name, port, host.owner)) };
  };
  let { port, result } = await run();
  // If another process took the port after we found it free, try once more with another port.
  if (result.code !== 0 && /port is already allocated|address already in use/.test(result.stderr)) {
    // A `docker run` that fails on the port leaves its container behind, which would block the
    // name.
    await remove();
    ({ port, result } = await run());
  }
  checked(result, `Could not start ${name}`);
  if (await isReady(port, host)) return port;
  // Otherwise the next call could find it running and reuse it.
  await remove();
  throw new Error(`${name} was not ready within 30s`);
}

export function emulatorRunArgs(cardId: string, name: string, port: number, owner: string): string[] {
  const labels = [`${CARD_LABEL}=${cardId}`, `${ROLE_LABEL}=emulator`, `${OWNER_LABEL}=${owner}`];
  const variables = [
    `FLOCI_BASE_URL=http://localhost:${port}`,
    `FLOCI_DOCKER_RESOURCE_NAMESPACE=pn-${cardId}`,
    // The emulator starts containers of its own. With these labels, we can find and remove them together with it.
    `FLOCI_DOCKER_EXTRA_LABELS_0__KEY=${CARD_LABEL}`,
    `FLOCI_DOCKER_EXTRA_LABELS_0__VALUE=${cardId}`,
    `FLOCI_DOCKER_EXTRA_LABELS_1__KEY=${OWNER_LABEL}`,
    `FLOCI_DOCKER_EXTRA_LABELS_1__VALUE=${owner}`,
  ];
  // The image comes last, because Docker passes any words after it to the container as its
  // command.
  return [
    ...["run", "-d", "--name", name, "--network", name],
    ...["-p", `127.0.0.1:${port}:${INNER_PORT}`],
    ...["-v", "/var/run/docker.sock:/var/run/docker.sock"],
    ...labels.flatMap((label) => ["--label", label]),
    ...variables.flatMap((variable) => ["-e", variable]),
    IMAGE,
  ];
}

function isReady(port: number, host: EmulatorHost): Promise<boolean> {
  return host.waitReady(`http://localhost:${port}${HEALTH_PATH}`, READY_TIMEOUT_MS);
}

function checked(result: DockerResult, problem: string): DockerResult {
  if (result.code !== 0) throw new Error(`${problem}: ${result.stderr.trim()}`);
  return result;
}

/** Reads the port from "127.0.0.1:49153". Null if Docker's output looks different. */
function portOf({ stdout }: DockerResult): number | null {
  // Taking the part after the last colon also works for IPv6: "[::]:49153" gives 49153. "none"
  // gives NaN and thus null.
  const port = Number(stdout.split("\n", 1)[0]?.split(":").at(-1)?.trim());
  return Number.isInteger(port) && port > 0 ? port : null;
}
