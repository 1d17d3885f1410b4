/*
 * Runs `rpcLinks` against a real tRPC server on the loopback interface, which answers both HTTP
 * and WebSocket calls. Each test gets a new server and client from `serve`, together with a log of
 * what reached the server. Most tests make calls with a certain `context` and then compare the
 * log, in order, to see which way the calls took. Calls that stay open until a test releases them
 * make it possible to cut, abort or stop at a known moment.
 */
import { createServer } from "node:http";
import { createTRPCUntypedClient } from "@trpc/client";
import { initTRPC, TRPCError } from "@trpc/server";
import { nodeHTTPRequestHandler } from "@trpc/server/adapters/node-http";
import { applyWSSHandler } from "@trpc/server/adapters/ws";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { onFailedChange } from "./changes-under-way.js";
import { isServerRefusal, NO_ANSWER, rpcLinks } from "./rpc-links.js";

/** Fails like a browser's socket, which only reports that it has closed. */
class BrowserSocket extends WebSocket {
  constructor(url: string) {
    super(url);
    // Node throws when an "error" event has no listener, so a failed connection would end the test
    // run. The close event still follows.
    this.on("error", () => {});
  }
}

const { router, procedure } = initTRPC.create();
const text = (value: unknown) => String(value);

async function serve() {
  // In order of arrival: the method and path of each HTTP request, with batched procedures joined
  // by commas, and "socket" or "closed" for each WebSocket.
  const requests: string[] = [];
  // One function per `held` call that has reached the server. Calling it answers that call, and
  // the length tells a test that the call has arrived.
  const held: (() => void)[] = [];
  const listening = new Set<string>();
  const procedures = router({
    length: procedure.input(text).mutation(({ input }) => input.length),
    refuse: procedure.mutation(() => {
      throw new TRPCError({ code: "CONFLICT", message: "Stop its session first." });
    }),
    quick: procedure.query(() => "quick"),
    list: procedure.input(text).query(({ input }) => [input, Math.min(requests.length, 3)]),
    held: procedure.query(() => new Promise<string>((done) => held.push(() => done("held")))),
    events: procedure.input(text).subscription(async function* ({ input, signal }) {
      listening.add(input);
      try {
        yield `hello ${input}`;
        // Keeps the subscription open until the client unsubscribes or the connection ends. The
        // `finally` block then shows the tests that the server has let go of it.
        await new Promise((done) => signal?.addEventListener("abort", done));
      } finally {
        listening.delete(input);
      }
    }),
  });
  const server = createServer((req, res) => {
    // Turns `/trpc/held,quick?batch=1` into `held,quick`.
    const path = (req.url ?? "").replace(/^\/trpc\/|\?.*$/g, "");
    requests.push(`${req.method} ${path}`);
    // Without `allowMethodOverride`, tRPC refuses queries sent by POST, which is how the tests
    // expect them to arrive.
    void nodeHTTPRequestHandler({ router: procedures, req, res, path, allowMethodOverride: true });
  });
  // The limit counts bytes: 600,000 times "ü" is 1,200,000 bytes in UTF-8, more than the 1,048,576
  // allowed here, although the number of characters is below it.
  const wss = new WebSocketServer({ server, maxPayload: 1024 * 1024 });
  // A WebSocket handshake doesn't reach the request handler above, so sockets are logged here.
  wss.on("connection", (socket) => {
    requests.push("socket");
    socket.on("close", () => requests.push("closed"));
  });
  applyWSSHandler({ wss, router: procedures });
  // Port 0 lets the system choose a free one.
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  const address = server.address();
  const port = typeof address === "object" ? address?.port : 0;
  const client = createTRPCUntypedClient({ links: rpcLinks(`http://127.0.0.1:${port}`) });
  // Drops the sockets without a closing handshake. The server keeps listening, so clients can
  // connect again.
  const cut = () => {
    for (const socket of wss.clients) socket.terminate();
  };
  // Ends all connections first, because `close` waits for open ones and an unanswered `held` call
  // would block it. A second call is harmless: `close` then passes an error to `done`, which
  // merely resolves the promise.
  const stop = async () => {
    cut();
    server.closeAllConnections();
    await new Promise((done) => server.close(done));
  };
  return { client, requests, held, listening, cut, stop };
}

/** Returns the error that a call fails with. */
const failureOf = (call: Promise<unknown>) =>
  call.then(
    () => new Error("It did not fail"),
    (error: Error) => error,
  );

const isLong = { context: { isLong: true } };

describe("rpcLinks", () => {
  let site: Awaited<ReturnType<typeof serve>>;
  beforeEach(async () => {
    vi.stubGlobal("WebSocket", BrowserSocket);
    site = await serve();
  });
  afterEach(async () => {
    vi.unstubAllGlobals();
    await site.stop();
  });

  it("combines calls in one request, and completes each as soon as its own answer arrives", async () => {
    // Not awaited, so that the next query can join the same request.
    const slow = site.client.query("held");
    expect(await site.client.query("quick")).toBe("quick");
    const [first] = await Promise.all([site.client.query("quick"), site.client.query("quick")]);
    expect(first).toBe("quick");
    expect(site.requests).toEqual(["POST held,quick", "POST quick,quick"]);
    site.held[0]?.();
    expect(await slow).toBe("held");
  });

  it.each([
    ["a long call by a socket", "x".repeat(10), isLong, "socket"],
    ["one that fits no frame by HTTP", "ü".repeat(600_000), isLong, "POST length"],
    ["every other one by HTTP", "x".repeat(10), {}, "POST length"],
  ])("sends %s", async (_, input, options, way) => {
    expect(await site.client.mutation("length", input, options)).toBe(input.length);
    expect(site.requests[0]).toBe(way);
  });

  it.each([
    ["by HTTP", {}, 1],
    ["by a socket", isLong, 1],
    ["that nobody has asked for", { context: { isByItself: true } }, 0],
  ])("reports a refused change if the user asked for it: %s", async (_, options, count) => {
    const failures: unknown[] = [];
    const end = onFailedChange((error) => failures.push(error));
    const refusal = await failureOf(site.client.mutation("refuse", undefined, options));
    end();
    expect(refusal.message).toBe("Stop its session first.");
    expect(failures).toEqual(Array(count).fill(refusal));
  });

  it("receives all events over one socket, which reconnects after an interruption", async () => {
    const reported: string[] = [];
    const follow = (what: string) =>
      site.client.subscription("events", what, { onData: (event) => reported.push(text(event)) });
    const [a, b] = [follow("a"), follow("b")];
    await vi.waitFor(() => expect(reported).toEqual(["hello a", "hello b"]));
    expect(site.requests).toEqual(["socket"]);
    site.cut();
    // Sorted, because the order in which the two subscriptions resume doesn't matter.
    await vi.waitFor(() => expect(reported.slice(2).sort()).toEqual(["hello a", "hello b"]));
    a.unsubscribe();
    await vi.waitFor(() => expect([...site.listening]).toEqual(["b"]));
    b.unsubscribe();
    await vi.waitFor(() => expect(site.listening.size).toBe(0));
    expect(site.requests).toEqual(["socket", "closed", "socket"]);
  });

  it("sends a long call by HTTP if no socket can connect", async () => {
    vi.stubGlobal(
      "WebSocket",
      class extends EventTarget {
        constructor() {
          super();
          // Waits for a microtask, so that whoever creates the socket can add listeners before it
          // closes.
          queueMicrotask(() => this.dispatchEvent(new Event("close")));
        }
        close() {}
      },
    );
    expect(await site.client.mutation("length", "x".repeat(10), isLong)).toBe(10);
    expect(site.requests).toEqual(["POST length"]);
  });

  it("cancels a long call on the server when the page aborts it", async () => {
    const waiting = new AbortController();
    const call = failureOf(site.client.query("held", undefined, { ...isLong, signal: waiting.signal }));
    // The abort must come after the server has received the call, or there would be nothing to
    // cancel there.
    await vi.waitFor(() => expect(site.held).toHaveLength(1));
    waiting.abort();
    expect(await call).toMatchObject({ cause: { name: "AbortError" } });
    await vi.waitFor(() => expect(site.requests).toEqual(["socket", "closed"]));
  });

  it("reads a large answer again only if it has changed", async () => {
    const list = (of: string) => site.client.query("list", of, { context: { isLarge: true } });
    // The second item is the number of requests so far, at most 3. The third and fourth answers
    // are therefore equal, while the fifth differs by its input.
    const answers = [await list("a"), await list("a"), await list("a"), await list("a"), await list("b")];
    expect(answers).toEqual([
      ["a", 1],
      ["a", 2],
      ["a", 3],
      ["a", 3],
      ["b", 3],
    ]);
    // Compares identity, not content: an unchanged answer must be the very same object, even
    // though the request was sent again.
    expect(answers[3]).toBe(answers[2]);
    expect(site.requests).toEqual(Array(5).fill("POST list"));
  });

  it.each([
    ["a socket", isLong],
    ["HTTP", {}],
    ["HTTP, where much is expected", { context: { isLarge: true } }],
  ])("distinguishes a refusal from a missing answer by %s", async (_, options) => {
    const refusal = await failureOf(site.client.mutation("refuse", undefined, options));
    expect(refusal.message).toBe("Stop its session first.");
    expect(isServerRefusal(refusal)).toBe(true);

    const underWay = failureOf(site.client.query("held", undefined, options));
    await vi.waitFor(() => expect(site.held).toHaveLength(1));
    // Covers two cases: the call under way loses its connection, and the one made afterwards finds
    // no server.
    await site.stop();
    for (const error of [await underWay, await failureOf(site.client.mutation("length", "x", options))]) {
      expect(error.message).toBe(NO_ANSWER);
      expect(isServerRefusal(error)).toBe(false);
    }
  });
});
