/*
 * Runs `query` and `mutate` against real HTTP servers on the loopback interface, to check the
 * request they send and the error they throw. `serve` starts a server with the given listener and
 * returns its base address, and `stop` takes it down. Both share `server`, which holds one server
 * at a time, so a test that starts a second one has to stop the first itself. After each test,
 * `stop` runs for whatever is left.
 */
import { createServer, type RequestListener, type Server } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, describe, expect, it } from "vitest";
import { freePort } from "../../test/bench/index.js";
import { mutate, query } from "./loopback-rpc.js";

let server: Server | undefined;

async function serve(answer: RequestListener, port = 0): Promise<string> {
  const opened = createServer(answer);
  server = opened;
  // Port 0 lets the system choose a free port, which is why the address is read only once the
  // server listens.
  await new Promise<void>((resolve) => opened.listen(port, "127.0.0.1", resolve));
  const address = opened.address();
  return `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
}

async function stop(): Promise<void> {
  // `close` calls back only when every connection has ended. An answer left unfinished would keep
  // it waiting, so the connections are cut before the wait.
  const closed = new Promise((resolve) => (server ? server.close(resolve) : resolve(null)));
  server?.closeAllConnections();
  await closed;
  server = undefined;
}

afterEach(stop);

/** Answers each request with a description of it. */
const echo: RequestListener = async (request, response) => {
  let content = "";
  for await (const chunk of request.setEncoding("utf8")) content += chunk;
  const { method, url, headers } = request;
  const data = { method, url, type: headers["content-type"], connection: headers.connection, content };
  response.end(JSON.stringify({ result: { data } }));
};

describe("a call of the server", () => {
  it("sends the input as a procedure expects it", async () => {
    const base = await serve(echo);
    // Both trailing slashes of the base have to go. There is no `type` here, because JSON leaves
    // out an undefined header.
    expect(await query(`${base}//`, "board.getCard", { cardId: "a&b ü" })).toEqual({
      method: "GET",
      url: `/trpc/board.getCard?input=${encodeURIComponent('{"cardId":"a&b ü"}')}`,
      connection: "close",
      content: "",
    });
    expect(await query(base, "config.get")).toMatchObject({ url: "/trpc/config.get" });
    // These 150,000 characters take 450,000 bytes in UTF-8, too much to count on a single chunk.
    const long = "日本語".repeat(50_000);
    expect(await mutate(base, "board.createCard", { long })).toMatchObject({
      method: "POST",
      url: "/trpc/board.createCard",
      type: "application/json",
      content: JSON.stringify({ long }),
    });
  });

  it.each([
    [
      "a refusal",
      412,
      '{"error":{"message":"No.","data":{"cause":{"type":"STALE"}}}}',
      { message: "No.", cause: { type: "STALE" } },
    ],
    ["a refusal without a sentence", 500, '{"error":{}}', { message: "", body: { error: {} } }],
    ["something that is no server of ours", 200, "<html>", { message: "", body: undefined }],
    ["an answer without a result", 200, "{}", { message: "", body: {} }],
    ["a bare null", 200, "null", { message: "", body: null }],
  ])("fails with everything that is known about %s", async (_, status, body, expected) => {
    const base = await serve((_request, response) => response.writeHead(status).end(body));
    await expect(mutate(base, "a.b", {})).rejects.toMatchObject({
      name: "ServerRpcError",
      status,
      ...expected,
    });
  });

  it("names the reason if there is no answer, and works again once the server does", async () => {
    const port = await freePort();
    const unreachable = {
      status: null,
      message: `connect ECONNREFUSED 127.0.0.1:${port}`,
      cause: { code: "ECONNREFUSED" },
    };
    await expect(query(`http://127.0.0.1:${port}`, "a.b")).rejects.toMatchObject(unreachable);
    // `localhost` can stand for several addresses, whose errors then come in one without a
    // message. Which address is named first depends on the machine, so only the code is compared.
    await expect(query(`http://localhost:${port}`, "a.b")).rejects.toMatchObject({
      message: expect.stringContaining("ECONNREFUSED"),
    });

    await serve(echo, port);
    await query(`http://127.0.0.1:${port}`, "a.b");
    await stop();
    await serve((_request, response) => void response.write('{"result"'), port);
    // The expectation is attached before the server stops, so that the rejection already has a
    // handler when it comes.
    const brokenOff = expect(query(`http://127.0.0.1:${port}`, "a.b")).rejects.toMatchObject({
      status: null,
      cause: { code: "ECONNRESET" },
    });
    // Leaves time for the unfinished answer to begin, so that the connection breaks in the middle
    // of it.
    await sleep(50);
    await stop();
    await brokenOff;
  });
});
