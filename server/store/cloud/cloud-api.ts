import { RpcError, type RpcErrorCode } from "../../lib/rpc-error.js";
import type { StoreContext } from "../context.js";
import { bearer } from "../tokens/bearer.js";
import { CLOUD_SILENCE_LIMIT_MS, jsonRequest, withSilenceLimit, withTokenRefresh } from "./cloud-fetch.js";
import { withoutTrailingSlashes } from "./platform-cloud-config.js";
import { recordTokenOutcome } from "./token-outcome.js";

/** What a procedure needs to call the team cloud. The token is renewed in here during a call. */
export interface CloudConnection {
  baseUrl: string;
  apiToken: string;
}

export const CLOUD_NOT_CONFIGURED =
  "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

export function requireCloudConnection(ctx: Pick<StoreContext, "getCloudConfig">): CloudConnection {
  const access = ctx.getCloudConfig();
  if (!access) throw new RpcError("PRECONDITION_FAILED", CLOUD_NOT_CONFIGURED);
  return { baseUrl: withoutTrailingSlashes(access.workersUrl), apiToken: access.apiToken };
}

interface Answer<T> {
  status: number;
  ok: boolean;
  /** Null when the body is no JSON. */
  json: { value: T } | null;
  isEmpty: boolean;
  /** A page for people, such as the sign-in of some network in between. It comes with status 200, too. */
  isPage: boolean;
}

async function ask<T>(
  connection: CloudConnection,
  path: string,
  init: RequestInit,
  limitMs = CLOUD_SILENCE_LIMIT_MS,
): Promise<Answer<T>> {
  return withSilenceLimit(async (signal) => {
    const response = await withTokenRefresh(connection, (token) => {
      const headers = new Headers(init.headers);
      headers.set("authorization", bearer(token));
      return fetch(`${connection.baseUrl}${path}`, { ...init, headers, signal });
    });
    const text = await response.text();
    const { status, ok } = response;
    return { status, ok, json: parse<T>(text), isEmpty: !text.trim(), isPage: /^\s*</.test(text) };
  }, limitMs);
}

function parse<T>(text: string): { value: T } | null {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return null;
  }
}

export async function cloudGet<T = unknown>(
  connection: CloudConnection,
  path: string,
  options: { timeoutMs?: number } = {},
): Promise<T> {
  const { ok, status, json } = await ask<T>(connection, path, {}, options.timeoutMs);
  recordTokenOutcome(connection.apiToken, status, ok ? null : json?.value);
  if (!ok) throw new RpcError(codeOf(status, { 404: "NOT_FOUND" }), `Usage endpoint failed: HTTP ${status}`);
  // A sign-in page of some network in between also answers with 200.
  if (!json) throw unreadableAnswer();
  return json.value;
}

/** Null when the cloud has nothing to say about a write that it took. */
export async function cloudPut<T = unknown>(
  connection: CloudConnection,
  path: string,
  body: unknown,
): Promise<T | null> {
  const { ok, status, json, isEmpty } = await ask<T>(connection, path, jsonRequest("PUT", body));
  if (!ok) throw new RpcError(codeOf(status), `Usage endpoint failed: HTTP ${status}`);
  if (!json && !isEmpty) throw unreadableAnswer();
  return json?.value ?? null;
}

/** Null when the answer has no JSON body. */
export async function cloudRequest<T = unknown>(
  connection: CloudConnection,
  path: string,
  method: string,
  body?: unknown,
  options?: { timeoutMs?: number },
): Promise<T | null>;
/** With a type the body is sent as it is. */
export async function cloudRequest<T = unknown>(
  connection: CloudConnection,
  path: string,
  method: string,
  body: BodyInit,
  options: { contentType: string },
): Promise<T | null>;
export async function cloudRequest<T>(
  connection: CloudConnection,
  path: string,
  method: string,
  body?: unknown,
  options: { contentType?: string; timeoutMs?: number } = {},
): Promise<T | null> {
  const init: RequestInit = { method };
  if (body !== undefined) {
    const { contentType } = options;
    init.headers = { "content-type": contentType ?? "application/json" };
    init.body = contentType !== undefined && isRawBody(body) ? body : JSON.stringify(body);
  }
  const { ok, status, json, isPage } = await ask<T>(connection, path, init, options.timeoutMs);
  recordTokenOutcome(connection.apiToken, status, json?.value);
  if (ok && isPage) throw unreadableAnswer();
  if (ok) return json?.value ?? null;
  const code = codeOf(status, { 400: "BAD_REQUEST", 404: "NOT_FOUND" });
  throw new RpcError(code, errorTextOf(json?.value) ?? `Admin users endpoint failed: HTTP ${status}`);
}

function isRawBody(body: unknown): body is BodyInit {
  return typeof body === "string" || body instanceof Uint8Array || body instanceof Blob;
}

function codeOf(status: number, more: Record<number, RpcErrorCode> = {}): RpcErrorCode {
  if (status === 403) return "FORBIDDEN";
  return more[status] ?? "INTERNAL_SERVER_ERROR";
}

function errorTextOf(json: unknown): string | null {
  const text = typeof json === "object" && json !== null ? Reflect.get(json, "error") : null;
  return typeof text === "string" ? text : null;
}

/** The JSON of an answer. A sign-in page of some network in between also comes with status 200. */
export async function readAnswer<T>(response: Response): Promise<T> {
  try {
    return await response.json();
  } catch (error) {
    throw error instanceof SyntaxError ? unreadableAnswer() : error;
  }
}

export function unreadableAnswer(): RpcError {
  return new RpcError("INTERNAL_SERVER_ERROR", "The team cloud's answer could not be read.");
}
