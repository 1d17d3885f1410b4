import { stat } from "node:fs/promises";
import { errorMessage } from "../../lib/log.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { failureOf } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";
import { sendFile } from "./send-file.js";

const LIMIT_MS = 300_000;
/** Leaves enough time for several files that share the connection. */
const LIMIT_MS_PER_MB = 10_000;
const MEGABYTE = 1024 * 1024;
const MAX_FAILURE_CHARACTERS = 400;

/** Uploads a file through the team cloud, which makes it available at its public address. */
export async function putDesignObject(
  { brain }: { brain: CloudAccess },
  key: string,
  file: string,
): Promise<void> {
  const { size } = await stat(file);
  const silenceMs = LIMIT_MS + (size / MEGABYTE) * LIMIT_MS_PER_MB;
  await put(brain, key, { send: sendFile(file), silenceMs });
}

export function putText(brain: CloudAccess, key: string, body: string): Promise<void> {
  return put(brain, key, { body, silenceMs: LIMIT_MS });
}

function put(brain: CloudAccess, key: string, request: CloudRequest): Promise<void> {
  const path = key.split("/").map(encodeURIComponent).join("/");
  const headers = { "content-type": "application/octet-stream" };
  const explain = failureOf("Design upload");
  return askCloud(brain, `/api/design-files/${path}`, NOTHING, {
    ...request,
    method: "PUT",
    headers,
    explain,
  });
}

export function uploadFailure(error: unknown): string {
  return errorMessage(error).slice(0, MAX_FAILURE_CHARACTERS);
}
