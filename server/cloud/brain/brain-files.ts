import { isUtf8 } from "node:buffer";
import { isObject } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { aList, anObjectOrNothing, FILE } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { type DescribeRefusal, describeRefusal, nullIfMissing } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

/** A file of the project's memory, as the cloud lists it. */
export interface BrainIndexEntry {
  key: string;
  etag: string;
  uploaded: string;
}

export async function listRemoteBrain(
  slug: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<BrainIndexEntry[]> {
  const explain: DescribeRefusal = (...refusal) =>
    `Failed to list brain files: ${describeRefusal(...refusal)}`;
  return (await askCloud(cloud, pathOf(slug, "_index"), aList(), { signal, explain })).flatMap(toEntry);
}

function toEntry(entry: unknown): BrainIndexEntry[] {
  if (!isObject(entry) || typeof entry.key !== "string" || typeof entry.etag !== "string") return [];
  const { key, etag, uploaded } = entry;
  return [{ key, etag, uploaded: typeof uploaded === "string" ? uploaded : "" }];
}

/** Returns the text of a memory file. Null if the cloud has no such file. */
export async function getBrainFile(slug: string, key: string, cloud: CloudAccess): Promise<string | null> {
  return download(slug, key, cloud).catch((error: unknown) => {
    throw new Error(`read ${key}: ${errorMessage(error)}`);
  });
}

/** Returns the new etag. Null if the cloud doesn't send one. */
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

/** Like `getBrainFile`, but its errors don't name the file, because the caller does. */
export async function download(
  slug: string,
  key: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<string | null> {
  const request = { signal, silenceMs: CLOUD_LONG_LIMIT_MS };
  const file = await nullIfMissing(askCloud(cloud, pathOf(slug, key), FILE, request));
  return file && toText(file.bytes);
}

export async function upload(
  slug: string,
  key: string,
  text: string,
  cloud: CloudAccess,
  signal?: AbortSignal,
): Promise<string | null> {
  const headers = { "content-type": contentTypeOf(key) };
  const request = { method: "PUT", headers, body: text, signal, silenceMs: CLOUD_LONG_LIMIT_MS };
  const answer = await askCloud(cloud, pathOf(slug, key), anObjectOrNothing(), request);
  return typeof answer?.etag === "string" ? answer.etag : null;
}

/** Keeps every character, even a byte-order mark, because the text must equal the file that it was made from. */
export function toText(bytes: Buffer): string {
  if (!isUtf8(bytes)) throw new Error("This is not UTF-8 text.");
  return bytes.toString("utf8");
}

function contentTypeOf(key: string): string {
  if (key.endsWith(".json")) return "application/json";
  return key.endsWith(".md") ? "text/markdown" : "text/plain";
}

function pathOf(slug: string, key: string): string {
  const folder = `/api/brain/${addressPart(slug)}/`;
  const path = folder + key.replace(/[%#?]/g, encodeURIComponent);
  // Refuse a name that a URL would change, such as one with a backslash or a line break. The request would then be for
  // another file.
  if (!decodeURIComponent(new URL(path, "http://cloud").pathname).endsWith(`/${key}`)) {
    throw new Error("This name can't be part of an address.");
  }
  return path;
}
