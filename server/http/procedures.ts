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

/** The remote procedures as the two transports hand them their requests. */
export interface ProcedureHandlers {
  /** The path is that of the procedure, or several joined by commas. */
  answerRequest(request: IncomingMessage, response: ServerResponse, path: string): void;
  answerSocket(socket: WebSocket, request: IncomingMessage): void;
}

/** An event stream that stays silent for longer than this is taken for cut by the page, which opens it again. */
const EVENT_STREAM = {
  ping: { enabled: true, intervalMs: 15_000 },
  client: { reconnectAfterInactivityMs: 40_000 },
};

/** Loading this module loads every router, so the server does it only when somebody calls. */
export function createProcedureHandlers(
  ctx: ServerContext,
  procedures: AnyRouter = appRouter,
): ProcedureHandlers {
  speedUpTextEncoding();
  const router = withEventStream(procedures);
  const requestRouter = answerWithChanges(router);
  // The connections are accepted elsewhere; the type asks for a server all the same.
  const wss = new WebSocketServer({ noServer: true });
  const answerSocket = getWSConnectionHandler({
    router: socketRouter(router),
    wss,
    createContext: ({ info }): SocketContext => ({ ctx, closed: info.signal }),
  });
  return {
    answerRequest(req, res, path) {
      // Queries come by POST too: their inputs can be longer than an address may be.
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
