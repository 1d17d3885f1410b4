/*
 * Calls the procedure handlers over real HTTP and WebSocket connections, with a small test router
 * in place of the app's. One server is started for all tests. `test.wait` records its running and
 * aborted calls in two module-level collections that the tests share, so a delay serves both as
 * the input and as the name of a call. The tests that abort use delays of their own, 400 and 500.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { createTRPCClient, httpBatchStreamLink } from "@trpc/client";
import { beforeAll, describe, expect, it } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { z } from "zod";
import { defaultConfig } from "../../common/records/default-config.js";
import { fileSandbox, freePort } from "../../test/bench/index.js";
import { contextFor } from "../../test/flows/http-server.fixture.js";
import { procedure, router } from "../api/procedures.js";
import { RpcError } from "../lib/rpc-error.js";
import { createProcedureHandlers } from "./procedures.js";

/**
 * Filled across tests and never emptied. The first abort test expects exactly `["400"]`, so it
 * must run before the socket test that adds "500".
 */
const aborted: string[] = [];
const waiting = new Set<number>();

const testRouter = router({
  test: router({
    port: procedure.query(({ ctx }) => ctx.port),
    length: procedure.input(z.string()).query(({ input }) => input.length),
    wait: procedure.input(z.number()).query(async ({ input, signal }) => {
      // Marks the call as running before the first await, so that a test can wait for this mark
      // before it closes the connection.
      waiting.add(input);
      // Only count the signal before the answer, because it also fires later, when the page closes its socket.
      signal?.addEventListener("abort", () => waiting.has(input) && aborted.push(String(input)));
      await sleep(input);
      waiting.delete(input);
      return input;
    }),
    change: procedure.input(z.object({ name: z.string("Give it a name") })).mutation(({ input }) => {
      // An `RpcError` carries a cause that is meant for the caller. The plain error below also has
      // one, but with a path in it that must not reach the response.
      if (input.name === "taken") {
        throw new RpcError("CONFLICT", "It is there already.", { type: "TAKEN", name: input.name });
      }
      if (input.name === "broken") {
        throw Object.assign(new Error("It broke"), { cause: { path: "/home/person" } });
      }
      return `changed ${input.name}`;
    }),
    count: procedure.subscription(async function* () {
      yield 1;
      yield 2;
    }),
  }),
});

let url: string;
beforeAll(async () => {
  const sockets = new WebSocketServer({ noServer: true });
  const handlers = createProcedureHandlers({ ...contextFor(defaultConfig()), port: 7890 }, testRouter);
  const server = createServer((request, response) => {
    // Passes on the part after `/trpc/` without the query, so `/trpc/test.length?input=…` becomes
    // `test.length`.
    const [path = ""] = (request.url ?? "").split("?", 1);
    handlers.answerRequest(request, response, path.slice("/trpc/".length));
  });
  // The socket server has no port of its own, so the HTTP server has to hand over each upgrade.
  // The path isn't checked here.
  server.on("upgrade", (request, socket, head) =>
    sockets.handleUpgrade(request, socket, head, (client) => handlers.answerSocket(client, request)),
  );
  const port = await freePort();
  server.listen(port, "127.0.0.1");
  await once(server, "listening");
  fileSandbox().onClose(() => {
    server.close();
    server.closeAllConnections();
  });
  url = `http://127.0.0.1:${port}/trpc`;
});

describe("plain requests from programs", () => {
  const post = (name: string, body: unknown) =>
    fetch(`${url}/${name}`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });

  it("answers a query by GET, and by POST with an input too long for an address", async () => {
    // The input is JSON inside the address, so the string needs its own quotes before it is
    // encoded. They don't count towards the length of 4.
    const answer = await fetch(`${url}/test.length?input=${encodeURIComponent('"four"')}`);
    expect(await answer.json()).toEqual({ result: { data: 4 } });
    expect(await (await fetch(`${url}/test.port`)).json()).toEqual({ result: { data: 7890 } });
    // Five million characters are far more than Node's HTTP server accepts in a request's address
    // and headers.
    const length = 5_000_000;
    expect(await (await post("test.length", "x".repeat(length))).json()).toEqual({
      result: { data: length },
    });
  });

  it("refuses changes by GET, because a link can send that", async () => {
    const input = encodeURIComponent(JSON.stringify({ name: "x" }));
    expect((await fetch(`${url}/test.change?input=${input}`)).status).toBe(405);
    expect(await (await post("test.change", { name: "x" })).json()).toEqual({
      result: { data: "changed x" },
    });
  });

  // The three rows cover an error thrown for the caller, an unexpected one and an input that the
  // schema refuses before the procedure runs. Only the first may show its cause.
  it.each([
    [{ name: "taken" }, 409, "It is there already.", { type: "TAKEN", name: "taken" }],
    [{ name: "broken" }, 500, "It broke", undefined],
    [{}, 400, "Give it a name", undefined],
  ])(
    "reports what is wrong with %j without revealing internal details",
    async (body, status, message, cause) => {
      const answer = await post("test.change", body);
      const { error } = await answer.json();
      expect([answer.status, error.message, error.data.cause]).toEqual([status, message, cause]);
      expect(JSON.stringify(error)).not.toMatch(/stack|\/home/);
    },
  );

  it("aborts a procedure's signal if its caller disconnects", async () => {
    const controller = new AbortController();
    const call = fetch(`${url}/test.wait?input=400`, { signal: controller.signal });
    // Gives the request time to reach the procedure. Aborting after 100 ms of 400 leaves the call
    // unanswered, so the signal still counts.
    await sleep(100);
    controller.abort();
    await expect(call).rejects.toThrow();
    await expect.poll(() => aborted).toEqual(["400"]);
  });
});

describe("the page", () => {
  it("gets each answer of a batch as soon as it is ready", async () => {
    // The three calls below start in the same tick, so the link joins them into one request, and
    // the override sends even the queries by POST.
    const client = createTRPCClient<typeof testRouter>({
      links: [httpBatchStreamLink({ url, methodOverride: "POST" })],
    });
    const order: unknown[] = [];
    const note = (call: Promise<unknown>) => call.then((value) => order.push(value));
    await Promise.all([
      note(client.test.wait.query(300)),
      note(client.test.wait.query(100)),
      note(client.test.change.mutate({ name: "x" })),
    ]);
    // The order of the delays, not of the calls: the change doesn't wait, then come 100 ms and 300
    // ms. A batch answered as a whole would give the order of the calls.
    expect(order).toEqual(["changed x", 100, 300]);
  });

  it("also gets each answer over the socket as soon as it is ready", async () => {
    const socket = new WebSocket(url.replace("http", "ws"));
    await once(socket, "open");
    const order: unknown[] = [];
    // Each message must hold a single answer, because `result` is read directly from the parsed
    // JSON.
    socket.on("message", (data) => order.push(JSON.parse(String(data)).result.data));
    const call = (id: number, method: string, name: string, input: unknown) => ({
      id,
      method,
      params: { path: `test.${name}`, input },
    });
    const calls = [call(1, "query", "wait", 300), call(2, "query", "wait", 10)];
    // All three calls go out in one message, as an array. The slowest comes first, so answering
    // them one after the other would give a different order.
    socket.send(JSON.stringify([...calls, call(3, "mutation", "change", { name: "x" })]));
    await expect.poll(() => order).toEqual(["changed x", 10, 300]);
    socket.close();
  });

  it("aborts its calls over a socket by closing the socket", async () => {
    const socket = new WebSocket(url.replace("http", "ws"));
    await once(socket, "open");
    socket.send(JSON.stringify({ id: 1, method: "query", params: { path: "test.wait", input: 500 } }));
    // Closing before the procedure runs would leave nobody listening for the abort, and "500"
    // would never be recorded.
    await expect.poll(() => waiting.has(500)).toBe(true);
    socket.close();
    await expect.poll(() => aborted).toContain("500");
  });

  it("gets events, and how long a stream may be silent before it counts as broken", async () => {
    const stream = await fetch(`${url}/test.count`);
    expect(stream.headers.get("content-type")).toBe("text/event-stream");
    // This resolves only when the server ends the stream, which it does because the generator
    // stops after two values.
    const text = await stream.text();
    expect(text).toContain('{"reconnectAfterInactivityMs":40000}');
    // Matches only lines whose data is a single digit, which leaves out the connection options
    // checked above.
    expect(text.match(/^data: \d$/gm)).toEqual(["data: 1", "data: 2"]);
  });
});
