import { open, realpath, stat } from "node:fs/promises";
import type { OutgoingHttpHeaders, ServerResponse } from "node:http";
import { extname } from "node:path";
import { pipeline } from "node:stream/promises";
import { isInside } from "../lib/paths-inside.js";

const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "application/javascript",
  ".mjs": "application/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
};

/** Returns a file's content type. Only knows the types that web pages consist of. */
export function contentTypeOf(path: string): string {
  return TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
}

/**
 * Returns the real path of a regular file in the folder, after following links. "outside" if a link leads out of the
 * folder, "missing" if there is no file that can be read.
 */
export async function findFileIn(
  folder: string,
  path: string,
): Promise<{ file: string } | "outside" | "missing"> {
  try {
    const [top, file] = await Promise.all([realpath(folder), realpath(path)]);
    if (!isInside(file, top)) return "outside";
    return (await stat(file)).isFile() ? { file } : "missing";
  } catch {
    return "missing";
  }
}

/** Streams a file. If reading it fails halfway, closes the connection, because the response has already begun. */
export async function sendFile(
  response: ServerResponse,
  path: string,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const file = await open(path);
  response.writeHead(200, headers);
  await pipeline(file.createReadStream(), response);
}
