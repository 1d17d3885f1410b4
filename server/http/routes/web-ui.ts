import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { isInside } from "../../lib/paths-inside.js";
import { type Answer, sendNotFound } from "../exchange.js";
import { contentTypeOf, findFileIn, sendFile } from "../send-file.js";

/** The build names these files after their content, so a file with the same name never changes. */
const HASHED_ASSET = /^\/assets\/.*\.[0-9a-f]{8,}\./;

export const answerWithPage: Answer = async ({ request, response, site }) => {
  const isAnswered = site.webUiDir !== null && (await serveWebUi(site.webUiDir, request, response));
  if (!isAnswered) sendNotFound(response);
};

/** Serves the built page: its files, and for every other path the page itself. False if there is no built page. */
export async function serveWebUi(
  webUiDir: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<boolean> {
  const [path = "/"] = (request.url ?? "/").split("?", 1);
  const file = (await findPageFile(webUiDir, path)) ?? (await findPageFile(webUiDir, "/index.html"));
  if (!file) return false;
  await sendFile(response, file, {
    "content-type": contentTypeOf(file),
    "cache-control": cachingOf(path, file),
  });
  return true;
}

async function findPageFile(webUiDir: string, path: string): Promise<string | null> {
  const named = join(webUiDir, path);
  if (!isInside(named, webUiDir)) return null;
  const found = await findFileIn(webUiDir, named);
  return typeof found === "object" ? found.file : null;
}

function cachingOf(path: string, file: string): string {
  if (file.endsWith(".html")) return "no-store";
  return HASHED_ASSET.test(path) ? "public, max-age=31536000, immutable" : "no-cache";
}
