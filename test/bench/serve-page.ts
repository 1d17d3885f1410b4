import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import { extname, join, resolve } from "node:path";
import { type WebSocket, WebSocketServer } from "ws";
import { statusFor } from "../../server/http/known-answers.js";
import { RpcError } from "../../server/lib/rpc-error.js";
import { closeServer } from "./cloud-http.js";
import { fileSandbox } from "./sandbox.js";

/**
 * Returns the answer of a procedure. For events, use an async generator: `async function* () { yield { kind: "turns" };
 * }`.
 */
export type ProcedureAnswer = (input: unknown) => unknown;

interface Frame {
  id: number;
  method: string;
  /** Undefined when the page stops listening to events. */
  params?: { path: string; input: unknown };
}

export interface ServedPage {
  url: string;
  /** Answers by the procedure's full name, such as "project.list". Tests may change them at any time. */
  procedures: Map<string, ProcedureAnswer>;
  /** All calls so far, including those of unknown procedures. */
  calls: { procedure: string; input: unknown }[];
  close(): Promise<void>;
}

const BUILT_PAGE = resolve(import.meta.dirname, "../../dist/web-ui");

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
  ".txt": "text/plain; charset=utf-8",
};

/** Serves the built page without the program's server. The test answers its procedures. */
export async function servePage(
  answers: Record<string, ProcedureAnswer> = {},
  folder: string = BUILT_PAGE,
): Promise<ServedPage> {
  const procedures = new Map(Object.entries(answers));
  const calls: ServedPage["calls"] = [];
  const { initTRPC, TRPCError } = await import("@trpc/server");
  const { nodeHTTPRequestHandler } = await import("@trpc/server/adapters/node-http");
  const { procedure, router } = initTRPC.create();

  /** Returns a router for one request, with only the procedures that the request names. */
  function routerFor(names: readonly string[]) {
    // A query accepts GET and POST, so it also works for mutations.
    const entries = names.map((name) => [
      name,
      procedure
        .input((input: unknown) => input)
        .query(({ input }) => {
          calls.push({ procedure: name, input });
          const answer = procedures.get(name);
          if (!answer)
            throw new TRPCError({ code: "NOT_FOUND", message: `The test has no answer to ${name}` });
          return answer(input);
        }),
    ]);
    return router(Object.fromEntries(entries));
  }

  const server = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? "/", "http://page").pathname);
    if (path.startsWith("/trpc/")) {
      const names = path.slice("/trpc/".length);
      void nodeHTTPRequestHandler({
        router: routerFor(names.split(",")),
        req: request,
        res: response,
        path: names,
        allowMethodOverride: true,
        responseMeta: () => statusFor(request),
      });
      return;
    }
    if (path === "/favicon.ico") {
      // Browsers request this file by themselves, and would report an error if it were missing.
      response.writeHead(204).end();
      return;
    }
    void readPageFile(folder, path).then(
      ({ body, type }) => response.writeHead(200, { "content-type": type }).end(body),
      () => response.writeHead(404).end(),
    );
  });
  /** Answers calls over a WebSocket. The page uses one for calls that take long, and another one for all events. */
  async function answerFrame(client: WebSocket, { id, method, params }: Frame) {
    const send = (message: object) => client.send(JSON.stringify({ id, ...message }));
    if (!params) return;
    calls.push({ procedure: params.path, input: params.input });
    try {
      const answer = procedures.get(params.path);
      if (!answer) throw new Error(`The test has no answer to ${params.path}`);
      const data = await answer(params.input);
      if (method === "subscription") send({ result: { type: "started" } });
      if (!isEvents(data)) return send({ result: { type: "data", data } });
      for await (const event of data) send({ result: { type: "data", data: event } });
      send({ result: { type: "stopped" } });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      const isMeant = error instanceof TRPCError || error instanceof RpcError;
      const code = isMeant ? error.code : "INTERNAL_SERVER_ERROR";
      const cause = error instanceof RpcError ? error.cause : undefined;
      send({ error: { message, code: -32000, data: { code, cause } } });
    }
  }
  const sockets = new WebSocketServer({ noServer: true });
  server.on("upgrade", (request, socket, head) => {
    if (request.url !== "/trpc" && request.url !== "/ws/terminal") return socket.destroy();
    sockets.handleUpgrade(request, socket, head, (client) => {
      // Terminals show nothing here.
      if (request.url !== "/trpc") return;
      client.on("message", (data) => {
        const frames: Frame[] = [JSON.parse(String(data))].flat();
        for (const frame of frames) void answerFrame(client, frame);
      });
    });
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const address = server.address();
  const port = typeof address === "object" && address ? address.port : 0;
  const close = () => {
    for (const client of sockets.clients) client.terminate();
    return closeServer(server);
  };
  fileSandbox().onClose(close);
  return { url: `http://127.0.0.1:${port}`, procedures, calls, close };
}

function isEvents(value: unknown): value is AsyncIterable<unknown> {
  return typeof value === "object" && value !== null && Symbol.asyncIterator in value;
}

/**
 * Returns a file of the page. A path without an extension returns the page itself, which chooses its screen by the
 * address.
 */
async function readPageFile(folder: string, path: string) {
  const file = extname(path) ? path : "/index.html";
  const body = await readFile(join(folder, resolve("/", file)));
  return { body, type: TYPES[extname(file)] ?? "application/octet-stream" };
}
