import { once } from "node:events";
import { get } from "node:http";
import { text } from "node:stream/consumers";
import { isObject, parseJson } from "../../common/json.js";
import { dataOwner } from "../store/data-owner.js";

/** What a port says about the program that holds it. */
export interface HealthAnswer {
  status: number;
  body: string;
}

const PROBE_LIMIT_MS = 2_000;

/** Null when nothing answers in time. `fetch` refuses some of the ports that a server may listen on. */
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

/** Whether a server says that it works for another account, or on other data. Older ones don't say. */
export async function isOthersServer({ status, body }: HealthAnswer): Promise<boolean> {
  // So it answers strangers, and other programs those who have no business there.
  if (status === 403) return true;
  const answer = parseJson(body);
  return isObject(answer) && typeof answer.owner === "string" && answer.owner !== (await dataOwner());
}

/** Whether a server of ours says that it is on its way out. */
export function isClosing({ status, body }: HealthAnswer): boolean {
  const answer = parseJson(body);
  return status === 503 && isObject(answer) && answer.closing === true;
}

/** Also older servers have their name in each answer, unless they fail or close. */
export const namesPlenara = ({ body }: HealthAnswer) => /plenara|orvello/i.test(body);

/** Null for whatever is no healthy server of ours. */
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
