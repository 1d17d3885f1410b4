import { stat } from "node:fs/promises";
import { isObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import type { CloudConnection } from "../../store/cloud/cloud-api.js";
import { cloudFetch } from "../../store/cloud/cloud-fetch.js";
import { recordTokenOutcome } from "../../store/cloud/token-outcome.js";
import { sendFile } from "./send-file.js";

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
  const { size } = await stat(file);
  await put(brain, key, {}, sendFile(file), LIMIT_MS + (size / MEGABYTE) * LIMIT_MS_PER_MB);
}

export function putText(brain: CloudConnection, key: string, body: string): Promise<void> {
  return put(brain, key, { body }, fetch, LIMIT_MS);
}

async function put(
  brain: CloudConnection,
  key: string,
  init: RequestInit,
  send: typeof fetch,
  limitMs: number,
): Promise<void> {
  const path = key.split("/").map(encodeURIComponent).join("/");
  const url = `${brain.baseUrl}/api/design-files/${path}`;
  const headers = { "content-type": "application/octet-stream" };
  const response = await cloudFetch(brain, url, { method: "PUT", headers, ...init }, send, limitMs);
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
