import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import type { ServerContext } from "../api/context.js";
import { type Callers, identifyCallers } from "../lib/callers/callers.js";
import { errorCode } from "../lib/file-error.js";
import { logWarning } from "../lib/log.js";
import { once } from "../lib/once.js";
import { type HttpSite, refuseStranger, sendFailure, sendText } from "./exchange.js";
import { isSameOriginRequest } from "./origin-guard.js";
import type { PreviewServer } from "./preview-server.js";
import { loadRoute } from "./routes.js";
import { openSockets } from "./sockets.js";
import { type ListeningJob, startJobs } from "./start-jobs.js";

export interface HttpServerOptions {
  ctx: ServerContext;
  /** 0 means any free port. `ctx.port` is then set to the port that the server got. */
  port: number;
  /** The folder of the built page. Without it, the server has no page. */
  webUiDir?: string | null;
  version?: string | null;
  /** Jobs that start once the server listens and stop when it closes. */
  jobs?: readonly ListeningJob[];
  /** Decides who may use the server. By default, looks up the caller's account in the system's list of connections. */
  callers?: Callers;
}

export interface HttpServer {
  /** Resolves when the server listens; rejects with the reason why it can't. */
  ready: Promise<void>;
  /**
   * The first step of shutting down: stops the jobs and lets programs that start in the meantime see that this server
   * is closing. Requests are still answered.
   */
  beginClosing(): void;
  close(): Promise<void>;
}

const ADDRESS = "127.0.0.1";
const CLOSE_LIMIT_MS = 2_000;
/**
 * Longer than browsers keep an idle connection (5 minutes). If the server closed it first, a request sent at that
 * moment would be lost.
 */
const IDLE_CONNECTION_MS = 10 * 60_000;
/**
 * Loads the procedures early, so that the first call doesn't wait for them. The delay keeps this from slowing down the
 * server's start.
 */
const WARM_UP = { tag: "server", failure: "procedures failed to load", afterMs: 250 };

/** Starts the server that the page, the command line and scripts use. */
export function startHttpServer({
  ctx,
  port,
  webUiDir = null,
  version = null,
  jobs = [],
  callers = identifyCallers(),
}: HttpServerOptions): HttpServer {
  ctx.port = port;
  let isListening = false;
  let isClosing = false;
  let stopJobs = () => {};
  let preview: Promise<PreviewServer> | undefined;

  const site: HttpSite = {
    ctx,
    version,
    webUiDir,
    callers,
    isClosing: () => isClosing,
    getProcedures: once(async () => {
      const { createProcedureHandlers } = await import("./procedures.js");
      return createProcedureHandlers(ctx);
    }),
    getPreviewServer() {
      preview ??= import("./preview-server.js").then(({ openPreviewServer }) => openPreviewServer(callers));
      return preview;
    },
  };

  const sockets = openSockets(site);

  // Don't limit how long a request may take to arrive, because uploads can be large.
  const server = createServer({ requestTimeout: 0, keepAliveTimeout: IDLE_CONNECTION_MS });
  callers.watch(server);
  server.on("request", (request: IncomingMessage, response: ServerResponse) => {
    void answerRequest(site, request, response);
  });
  server.on("upgrade", (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    void sockets.upgrade(request, socket, head);
  });

  const ready = new Promise<void>((resolve, reject) => {
    server.on("error", (error) => {
      if (isListening) logWarning("server", `socket error after start: ${error.message}`);
      else reject(explainListenError(error, port));
    });
    server.listen(port, ADDRESS, () => {
      isListening = true;
      ctx.port = portOf(server.address()) ?? port;
      if (!isClosing) stopJobs = startJobs([{ ...WARM_UP, run: site.getProcedures }, ...jobs]);
      resolve();
    });
  });

  function beginClosing(): void {
    isClosing = true;
    stopJobs();
  }

  const close = once(async () => {
    beginClosing();
    sockets.close();
    void preview?.then((opened) => opened.close()).catch(() => undefined);
    await new Promise<void>((resolve) => {
      const limit = setTimeout(resolve, CLOSE_LIMIT_MS);
      server.close(() => {
        clearTimeout(limit);
        resolve();
      });
      server.closeAllConnections();
    });
  });

  return { ready, beginClosing, close };
}

async function answerRequest(site: HttpSite, request: IncomingMessage, response: ServerResponse) {
  if (!isSameOriginRequest(request)) {
    sendText(response, 403, "Forbidden");
    return;
  }
  if (!(await site.callers.mayCall(request))) {
    refuseStranger(request, response);
    return;
  }
  const target = request.url ?? "/";
  const [path = "/"] = target.split("?", 1);
  const query = new URLSearchParams(target.slice(path.length));
  try {
    const answer = await loadRoute(request.method, target);
    await answer({ request, response, path, query, site });
  } catch (error) {
    sendFailure(response, error);
  }
}

function explainListenError(error: Error, port: number): Error {
  if (errorCode(error) === "EADDRINUSE") {
    const other = `plenara config set port ${port + 1}`;
    error.message =
      `port ${port} is already in use (another plenara instance still shutting down?): ${error.message}. ` +
      `To use another port: ${other} (in a checkout: npm start -- ${other.replace("plenara ", "")})`;
  }
  return error;
}

function portOf(address: AddressInfo | string | null): number | undefined {
  return typeof address === "object" ? address?.port : undefined;
}
