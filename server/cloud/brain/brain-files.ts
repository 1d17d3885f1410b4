import { isUtf8 } from "node:buffer";
import { isObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { formatApiError } from "../../store/cloud/api-error.js";
import {
  CLOUD_LONG_LIMIT_MS,
  CLOUD_SILENCE_LIMIT_MS,
  cloudFetch,
  withSilenceLimit,
} from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

/** A file of the project's memory, as the cloud lists it. */
export interface BrainIndexEntry {
  key: string;
  etag: string;
  uploaded: string;
}

/** The cloud itself said no, with a status. Anything else that went wrong leaves open what it holds. */
export class BrainRefusalError extends Error {
  override name = "BrainRefusalError";
}

export async function listRemoteBrain(
  slug: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<BrainIndexEntry[]> {
  const request = { limitMs: CLOUD_SILENCE_LIMIT_MS, signal };
  try {
    return await ask(addressOf(cloud, slug, "_index"), cloud, request, async (response) => {
      await assertAccepted(response);
      const entries = parseJson(await response.text());
      if (!Array.isArray(entries)) throw new Error("The answer is no list of files.");
      return entries.flatMap(toEntry);
    });
  } catch (error) {
    const message = `Failed to list brain files: ${errorMessage(error)}`;
    throw error instanceof BrainRefusalError ? new BrainRefusalError(message) : new Error(message);
  }
}

function toEntry(entry: unknown): BrainIndexEntry[] {
  if (!isObject(entry) || typeof entry.key !== "string" || typeof entry.etag !== "string") return [];
  const { key, etag, uploaded } = entry;
  return [{ key, etag, uploaded: typeof uploaded === "string" ? uploaded : "" }];
}

/** Null when the cloud has no such file. */
export async function getBrainFile(slug: string, key: string, cloud: CloudAccess): Promise<string | null> {
  return download(slug, key, cloud).catch((error: unknown) => {
    throw new Error(`read ${key}: ${errorMessage(error)}`);
  });
}

/** Gives the new etag, if the cloud names it. */
export async function putBrainFile(
  slug: string,
  key: string,
  text: string,
  cloud: CloudAccess,
): Promise<string | null> {
  return upload(slug, key, text, cloud).catch((error: unknown) => {
    throw new Error(`push ${key}: ${errorMessage(error)}`);
  });
}

/** As `getBrainFile`, for callers who say themselves which file it was. */
export function download(
  slug: string,
  key: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<string | null> {
  return ask(addressOf(cloud, slug, key), cloud, { signal }, async (response) => {
    assertNoPage(response);
    if (response.status === 404) return null;
    if (!response.ok) throw new BrainRefusalError(`HTTP ${response.status}`);
    return toText(Buffer.from(await response.arrayBuffer()));
  });
}

export function upload(
  slug: string,
  key: string,
  text: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<string | null> {
  const init = { method: "PUT", headers: { "content-type": contentTypeOf(key) }, body: text };
  return ask(addressOf(cloud, slug, key), cloud, { init, signal }, async (response) => {
    assertNoPage(response);
    await assertAccepted(response);
    const answer = parseJson(await response.text());
    return isObject(answer) && typeof answer.etag === "string" ? answer.etag : null;
  });
}

/** Keeps every character, a byte-order mark too: a text has to equal the file that it was made from. */
export function toText(bytes: Buffer): string {
  if (!isUtf8(bytes)) throw new Error("This is not UTF-8 text.");
  return bytes.toString("utf8");
}

function contentTypeOf(key: string): string {
  if (key.endsWith(".json")) return "application/json";
  return key.endsWith(".md") ? "text/markdown" : "text/plain";
}

function addressOf({ workersUrl }: CloudAccess, slug: string, key: string): string {
  const folder = `${withoutTrailingSlashes(workersUrl)}/api/brain/${addressPart(slug)}/`;
  const url = new URL(folder + key.replace(/[%#?]/g, encodeURIComponent));
  // Addresses have no place for a backslash or a line break, for instance. It would be another file's.
  if (!decodeURIComponent(url.pathname).endsWith(`/${key}`)) {
    throw new Error("No address can hold this name.");
  }
  return url.href;
}

interface Request {
  init?: RequestInit;
  limitMs?: number;
  signal?: AbortSignal | undefined;
}

/** The limit holds until the whole answer is there. */
function ask<T>(
  url: string,
  cloud: CloudAccess,
  { init, limitMs = CLOUD_LONG_LIMIT_MS, signal }: Request,
  read: (response: Response) => Promise<T>,
): Promise<T> {
  return withSilenceLimit(async (silence) => {
    const signals = signal ? [signal, silence] : [silence];
    return read(await cloudFetch(cloud, url, { ...init, signal: AbortSignal.any(signals) }));
  }, limitMs);
}

/** Some networks answer every request with their own sign-in page. */
function assertNoPage(response: Response): void {
  if (/^text\/html\b/i.test(response.headers.get("content-type") ?? "")) {
    throw new Error("A web page came in place of the cloud's answer.");
  }
}

async function assertAccepted(response: Response): Promise<void> {
  if (response.ok) return;
  throw new BrainRefusalError(formatApiError(parseJson(await response.text()), response.status, ""));
}
