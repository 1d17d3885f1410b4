import { createServer } from "node:net";
import { isObject, parseJson } from "../../common/json.js";
import { askHealth, isClosing, isOthersServer, namesPlenara } from "../../server/boot/probe-server.js";
import { isPortFree } from "../../server/lib/is-port-free.js";

export const HEALTH_PROBE_MS = 1_500;

/**
 * The program that uses a port. "closing": our own server, which will soon be gone. "legacy-voxbury": an older build,
 * which doesn't say whose it is and so may use our data. "foreign": any other program, even a Plenara server of another
 * account or with other data.
 */
export type PortHolder = "voxbury" | "legacy-voxbury" | "foreign" | "unresponsive" | "closing";

export async function probeServerHealth(port: number, limitMs = HEALTH_PROBE_MS): Promise<PortHolder> {
  const answer = await askHealth(port, limitMs);
  if (!answer) return "unresponsive";
  if (isClosing(answer)) return "closing";
  const body = parseJson(answer.body);
  if (await isOthersServer(answer)) return "foreign";
  if (isObject(body) && body.app === "plenara" && body.owner) return "voxbury";
  return namesPlenara(answer) ? "legacy-voxbury" : "foreign";
}

/** Asks a server that uses our data for its version. Null if it doesn't answer like a healthy one. */
export async function probeOwnerHealth(
  port: number,
  limitMs = HEALTH_PROBE_MS,
): Promise<{ version: string | null } | "closing" | null> {
  const answer = await askHealth(port, limitMs);
  if (!answer) return null;
  if (isClosing(answer)) return "closing";
  const body = parseJson(answer.body);
  if (answer.status < 200 || answer.status > 299 || !isObject(body) || body.app !== "plenara") return null;
  return { version: typeof body.version === "string" ? body.version : null };
}

/** How many ports above the configured one are tried. */
export const PORTS_ABOVE = 20;

/** Returns the configured port and the ones directly above it. */
export function portsFrom(port: number): number[] {
  return Array.from({ length: PORTS_ABOVE + 1 }, (_, index) => port + index).filter((port) => port <= 65_535);
}

/**
 * Returns the next free port above the taken one, or any free port if there is none nearby. The result should be the
 * same at each start, because the page's storage belongs to its address, and agents that survived a restart still know
 * the old port.
 */
export async function findFreePort(taken: number): Promise<number> {
  for (const port of portsFrom(taken).slice(1)) if (await isPortFree(port)) return port;
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once("error", reject);
    server.listen(0, "127.0.0.1", () => {
      const address = server.address();
      server.close(() => {
        if (address && typeof address === "object") resolve(address.port);
        else reject(new Error("could not allocate a free port"));
      });
    });
  });
}
