import type { ProjectMeta } from "../../../../common/records/project.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { cloudFetch, withSilenceLimit } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../../store/context.js";
import { foreignBrainMessage } from "../../../store/projects/cloud-binding.js";
import { isObject, type JsonObject } from "../../../store/trust/json-object.js";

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
      method,
      signal,
      ...(body === undefined
        ? {}
        : { headers: { "content-type": "application/json" }, body: JSON.stringify(body) }),
    });
    const text = await response.text();
    const json = parse(text);
    // A sign-in page of some network in between also comes with a 200.
    if (response.ok && json === undefined && text.trim()) throw unreadableAnswer();
    return { ok: response.ok, status: response.status, text, json };
  });
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function unreadableAnswer(): RpcError {
  return new RpcError("INTERNAL_SERVER_ERROR", "The team cloud's answer could not be read.");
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
