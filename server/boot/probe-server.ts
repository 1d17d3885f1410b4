import { once } from "node:events";
import { get } from "node:http";
import { text } from "node:stream/consumers";
import { isObject, parseJson } from "../../common/json.js";
import { dataOwner } from "../store/data-owner.js";

/** The response of the program that uses a port. */
export interface HealthAnswer {
  status: number;
  body: string;
}

const PROBE_LIMIT_MS = 2_000;

/**
 * Requests the health report of the program that uses a port. Null if nothing answers in time. Doesn't use `fetch`,
 * because that refuses some of the ports on which a server may listen.
 */
export async function askHealth(port: number, limitMs: number): Promise<HealthAnswer | null> {
  try {
    const signal = AbortSignal.timeout(limitMs);
    const request = get({ host: "127.0.0.1", port, path: "/api/health", agent: false, signal });
    request.on("error", () => undefined);
    const [response] = await once(request, "response");
    return { status: Number(response.statusCode), body: await text(response) };
  } catch {
    return null;
  }
}

/**
 * Whether a server says that it belongs to another account, or uses other data. False for older servers, which don't
 * say that.
 */
export async function isOthersServer({ status, body }: HealthAnswer): Promise<boolean> {
  // Our servers answer other accounts with this status. If another program sends it, the port isn't ours either.
  if (status === 403) return true;
  const answer = parseJson(body);
  return isObject(answer) && typeof answer.owner === "string" && answer.owner !== (await dataOwner());
}

/** Whether a server of ours says that it is closing. */
export function isClosing({ status, body }: HealthAnswer): boolean {
  const answer = parseJson(body);
  return status === 503 && isObject(answer) && answer.closing === true;
}

/**
 * Whether the response contains this program's name. Responses of older servers contain it too, unless the server fails
 * or is closing.
 */
export const namesPlenara = ({ body }: HealthAnswer) => /plenara|orvello/i.test(body);

/** Returns the version of our server on a port. Null if no healthy server of ours answers. */
export async function probeClaudeServer(
  port: number,
  limitMs = PROBE_LIMIT_MS,
): Promise<{ version: string | null } | null> {
  const answer = await askHealth(port, limitMs);
  if (!answer || answer.status < 200 || answer.status > 299) return null;
  const body = parseJson(answer.body);
  if (!isObject(body) || body.app !== "plenara") return null;
  return { version: typeof body.version === "string" ? body.version : null };
}
