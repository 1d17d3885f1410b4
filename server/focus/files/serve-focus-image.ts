import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { extname } from "node:path";
import { pipeline } from "node:stream/promises";
import type { FocusSessionStore } from "../store/focus-session-store.js";
import { FOCUS_FILE_MAX_BYTES, IMAGE_TYPES } from "./read-file.js";
import { resolveInWorkspace } from "./workspace-path.js";

/**
 * Serves an image from the folder of a session in Focus. Every refusal is the same 404, so that it doesn't reveal which
 * files exist.
 */
export async function serveFocusImage(
  url: string,
  response: ServerResponse,
  getFocusStore: () => Promise<Pick<FocusSessionStore, "get">>,
): Promise<void> {
  const query = new URL(url, "http://localhost").searchParams;
  const path = query.get("path") ?? "";
  const type = IMAGE_TYPES.get(extname(path).toLowerCase());
  const file = type && (await openImage(query.get("session") ?? "", path, getFocusStore));
  if (!file) {
    response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
    return;
  }
  response.writeHead(200, {
    "content-type": type,
    "x-content-type-options": "nosniff",
    // Don't run the scripts that an SVG image can contain.
    "content-security-policy": "sandbox",
    "cache-control": "no-store",
  });
  await pipeline(file.createReadStream(), response).catch(() => undefined);
}

async function openImage(
  sessionId: string,
  path: string,
  getFocusStore: () => Promise<Pick<FocusSessionStore, "get">>,
): Promise<FileHandle | null> {
  if (!/^[0-9a-f-]+$/.test(sessionId)) return null;
  let file: FileHandle | undefined;
  try {
    const session = await (await getFocusStore()).get(sessionId);
    if (!session?.workingProjectDir) return null;
    const { abs } = await resolveInWorkspace(session.workingProjectDir, path);
    const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
    file = await open(abs, flags);
    const stats = await file.stat();
    if (stats.isFile() && stats.size <= FOCUS_FILE_MAX_BYTES) return file;
  } catch {
    // Respond as if there were no file.
  }
  await file?.close();
  return null;
}
