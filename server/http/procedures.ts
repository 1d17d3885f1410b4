import type { IncomingMessage, ServerResponse } from "node:http";
import type { AnyRouter } from "@trpc/server";
import { nodeHTTPRequestHandler } from "@trpc/server/adapters/node-http";
import { getWSConnectionHandler } from "@trpc/server/adapters/ws";
import { type WebSocket, WebSocketServer } from "ws";
import { appRouter } from "../api/app-router.js";
import type { ServerContext } from "../api/context.js";
import { answerWithChanges, type RequestContext, statusFor } from "./known-answers.js";
import { type SocketContext, socketRouter } from "./socket-router.js";
import { speedUpTextEncoding } from "./text-encoder-stream.js";

/** Answers calls of the remote procedures, by HTTP request or by WebSocket. */
export interface ProcedureHandlers {
  /** `path` names the procedure, or several separated by commas. */
  answerRequest(request: IncomingMessage, response: ServerResponse, path: string): void;
  answerSocket(socket: WebSocket, request: IncomingMessage): void;
}

/**
 * Keeps event streams from being silent for too long, because the page reopens a stream after
 * `reconnectAfterInactivityMs` without data.
 */
const EVENT_STREAM = {
  ping: { enabled: true, intervalMs: 15_000 },
  client: { reconnectAfterInactivityMs: 40_000 },
};

/** Only import this module once the server is listening, because it loads every router. */
export function createProcedureHandlers(
  ctx: ServerContext,
  procedures: AnyRouter = appRouter,
): ProcedureHandlers {
  speedUpTextEncoding();
  const router = withEventStream(procedures);
  const requestRouter = answerWithChanges(router);
  // Connections are accepted elsewhere, but the library's type requires a server.
  const wss = new WebSocketServer({ noServer: true });
  const answerSocket = getWSConnectionHandler({
    router: socketRouter(router),
    wss,
    createContext: ({ info }): SocketContext => ({ ctx, closed: info.signal }),
  });
  return {
    answerRequest(req, res, path) {
      // The page also sends queries by POST, because their input can be too long for an address.
      void nodeHTTPRequestHandler({
        router: requestRouter,
        req,
        res,
        path,
        allowMethodOverride: true,
        createContext: (): RequestContext => ({ ctx, request: req, response: res }),
        responseMeta: () => statusFor(req),
      });
    },
    answerSocket,
  };
}

function withEventStream(router: AnyRouter): AnyRouter {
  const { _def } = router;
  return { ...router, _def: { ..._def, _config: { ..._def._config, sse: EVENT_STREAM } } };
}
