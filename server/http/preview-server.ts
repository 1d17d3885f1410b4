import { createHmac, randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Callers } from "../lib/callers/callers.js";
import { contentTypeOf } from "../sites/deploy/steps/content-type.js";
import { findDesignFile, PREVIEW_BASE } from "./design-file.js";
import { refuseStranger, sendFailure, sendNotFound, sendText } from "./exchange.js";
import { isSameOriginRequest, isSameSiteFrame } from "./origin-guard.js";
import { sendFile } from "./send-file.js";

export interface PreviewServer {
  port: number;
  /** Returns the path on this server for a path below `/dna-preview/`. */
  pathOf(path: string): string;
  close(): void;
}

/**
 * Serves the pages that agents have written. Uses a separate port, so that these pages share no origin with the rest of
 * Plenara. The designs of all clients are on this one origin and card ids are short, so each path starts with a secret
 * part. Otherwise a page could guess the path of another design.
 */
export async function openPreviewServer(callers: Callers): Promise<PreviewServer> {
  const secret = randomBytes(32);
  const pathOf = (path: string) => {
    const [cardId = ""] = path.slice(PREVIEW_BASE.length).split(/[/?]/, 1);
    return `/${createHmac("sha256", secret).update(cardId).digest("hex")}${path}`;
  };
  const server = createServer((request, response) => {
    answerPreview(callers, pathOf, request, response).catch((error) => sendFailure(response, error));
  });
  callers.watch(server);
  server.on("upgrade", (_request, socket) => socket.destroy());
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  const address = server.address();
  return {
    port: typeof address === "object" && address ? address.port : 0,
    pathOf,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

async function answerPreview(
  callers: Callers,
  pathOf: PreviewServer["pathOf"],
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (!isSameOriginRequest(request) && !isSameSiteFrame(request)) {
    sendText(response, 403, "Forbidden");
    return;
  }
  if (!(await callers.mayCall(request))) {
    refuseStranger(request, response);
    return;
  }
  const [target = "/"] = (request.url ?? "/").split("?", 1);
  const path = target.slice(Math.max(0, target.indexOf("/", 1)));
  if (request.method !== "GET" || !path.startsWith(PREVIEW_BASE) || target !== pathOf(path)) {
    sendNotFound(response);
    return;
  }
  const found = await findDesignFile(path);
  if ("status" in found) sendText(response, found.status, found.text);
  else {
    await sendFile(response, found.file, {
      "content-type": await contentTypeOf(found.file, found.file),
      "cache-control": "no-store",
    });
  }
}
