import { isObject, type JsonObject, parseJson } from "../../../../common/json.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { unreadableAnswer } from "../../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest, withSilenceLimit } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../../store/context.js";
import { foreignBrainMessage } from "../../../store/projects/cloud-binding.js";

export interface CloudAnswer {
  ok: boolean;
  status: number;
  text: string;
  /** Undefined when the text is no JSON. */
  json: unknown;
}

interface CloudRequest {
  method?: "GET" | "POST" | "PUT" | "DELETE";
  body?: unknown;
}

/** Fails when the team cloud can't be reached, is silent, or says yes in words that are not its own. */
export async function askCloud(
  cloud: CloudAccess,
  path: string,
  { method = "GET", body }: CloudRequest = {},
): Promise<CloudAnswer> {
  return withSilenceLimit(async (signal) => {
    const response = await cloudFetch(cloud, `${withoutTrailingSlashes(cloud.workersUrl)}${path}`, {
      signal,
      ...(body === undefined ? { method } : jsonRequest(method, body)),
    });
    const text = await response.text();
    const json = parseJson(text);
    // A sign-in page of some network in between also comes with a 200.
    if (response.ok && json === undefined && text.trim()) throw unreadableAnswer();
    return { ok: response.ok, status: response.status, text, json };
  });
}

/** What an answer holds by name; nothing when it is no object. */
export function fieldsOf(answer: unknown): JsonObject {
  return isObject(answer) ? answer : {};
}

/** For what only adds to a screen that works without: null for any failure. */
export async function readFromCloud(cloud: CloudAccess | null, path: string): Promise<unknown> {
  if (!cloud) return null;
  try {
    const { ok, json } = await askCloud(cloud, path);
    return ok ? (json ?? null) : null;
  } catch {
    return null;
  }
}

/** A project that is kept in another organization's cloud must not be mixed up with one of this cloud. */
export function assertOfThisCloud(project: ProjectMeta | null, { workersUrl }: CloudAccess): void {
  const message = project && foreignBrainMessage(project, workersUrl);
  if (message) throw new RpcError("CONFLICT", message);
}

/** Why a request failed, to stand within a sentence. */
export function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(/\.$/, "") || "fetch failed";
}
