import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Callers } from "../lib/callers/callers.js";
import { findDesignFile, PREVIEW_BASE } from "./design-file.js";
import { refuseStranger, sendFailure, sendNotFound, sendText } from "./exchange.js";
import { isSameOriginRequest, isSameSiteFrame } from "./origin-guard.js";
import { contentTypeOf, sendFile } from "./send-file.js";

export interface PreviewServer {
  port: number;
  close(): void;
}

/** Gives the pages that agents write an origin of their own, on a free port, where there is nothing else. */
export async function openPreviewServer(callers: Callers): Promise<PreviewServer> {
  const server = createServer((request, response) => {
    answerPreview(callers, request, response).catch((error) => sendFailure(response, error));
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
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

async function answerPreview(
  callers: Callers,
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
  const [path = "/"] = (request.url ?? "/").split("?", 1);
  if (request.method !== "GET" || !path.startsWith(PREVIEW_BASE)) {
    sendNotFound(response);
    return;
  }
  const found = await findDesignFile(path);
  if ("status" in found) sendText(response, found.status, found.text);
  else {
    await sendFile(response, found.file, {
      "content-type": contentTypeOf(found.file),
      "cache-control": "no-store",
    });
  }
}
