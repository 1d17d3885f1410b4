import { openAsBlob } from "node:fs";
import { isObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import type { CloudConnection } from "../../store/cloud/cloud-api.js";
import { cloudFetch } from "../../store/cloud/cloud-fetch.js";
import { recordTokenOutcome } from "../../store/cloud/token-outcome.js";

const LIMIT_MS = 300_000;
/** Several files share the line. */
const LIMIT_MS_PER_MB = 10_000;
const MEGABYTE = 1024 * 1024;
const MAX_FAILURE_CHARACTERS = 400;
const MAX_DETAIL_CHARACTERS = 200;

/** Sends a file through the team cloud, which keeps it where the public address finds it. */
export async function putDesignObject(
  { brain }: { brain: CloudConnection },
  key: string,
  file: string,
): Promise<void> {
  // Read piece by piece while it is sent: a video as a whole would hold up every terminal.
  const body = await openAsBlob(file);
  await putObject(brain, key, body);
}

export async function putObject(brain: CloudConnection, key: string, body: Blob): Promise<void> {
  const path = key.split("/").map(encodeURIComponent).join("/");
  const response = await cloudFetch(
    brain,
    `${brain.baseUrl}/api/design-files/${path}`,
    { method: "PUT", headers: { "content-type": "application/octet-stream" }, body },
    fetch,
    LIMIT_MS + (body.size / MEGABYTE) * LIMIT_MS_PER_MB,
  );
  if (!response.ok) throw await brainResponseError("Design upload", brain, response);
  await response.body?.cancel();
}

export function uploadFailure(error: unknown): string {
  return errorMessage(error).slice(0, MAX_FAILURE_CHARACTERS);
}

/** What the team cloud said to a request that it refused. */
export async function brainResponseError(
  what: string,
  brain: CloudConnection,
  response: Response,
): Promise<Error> {
  const text = await response.text().catch(() => "");
  const answer = parseJson(text);
  recordTokenOutcome(brain.apiToken, response.status, answer);
  const told = isObject(answer) && typeof answer.error === "string" ? answer.error : null;
  return new Error(`${what} failed (${response.status}): ${told ?? text.slice(-MAX_DETAIL_CHARACTERS)}`);
}
