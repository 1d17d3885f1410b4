/*
 * Tests the whole server over real connections: which file or page a path gets, which requests are
 * refused because of their origin or purpose, and how the server starts and shuts down. The page
 * tests share one server with a small built page, and the tests for starting and closing open
 * their own, because they end it or occupy its port. Plain requests go through `ask`, which
 * resolves once the response has arrived in full.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { connect } from "node:net";
import { join } from "node:path";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { openSandbox } from "../../test/bench/index.js";
import { type OpenServer, openHttpServer } from "../../test/flows/http-server.fixture.js";

/** Sends a request exactly as given. `fetch` would normalize the path and refuses to set some headers. */
function ask(server: OpenServer, path: string, headers: Record<string, string> = {}, method = "GET") {
  return new Promise<{ status: number; headers: Record<string, unknown>; text: string }>(
    (resolve, reject) => {
      const asked = request({ port: server.port, host: "127.0.0.1", path, headers, method }, (answer) => {
        let text = "";
        answer.setEncoding("utf8").on("data", (chunk) => {
          text += chunk;
        });
        answer.on("end", () => resolve({ status: answer.statusCode ?? 0, headers: answer.headers, text }));
      });
      asked.on("error", reject).end();
    },
  );
}

/**
 * Puts a secret beside the page's folder and a link to it inside. The tests reach for it with
 * "/../secret.txt" and "/link.txt", and both must get the page instead.
 */
async function makeWebUi(): Promise<string> {
  const folder = join(openSandbox({ forFile: true }).root, "web-ui");
  await mkdir(join(folder, "assets"), { recursive: true });
  await writeFile(join(folder, "index.html"), "the page");
  await writeFile(join(folder, "favicon.svg"), "<svg/>");
  // Only this form of name, with a hash between dots, is expected to be cached for a year. The
  // next file has a dash before its last part and must be checked again on each use.
  await writeFile(join(folder, "assets", "main.0123abcd.js"), "run()");
  await writeFile(join(folder, "assets", "main-DxY_12ab.js"), "run()");
  await writeFile(join(folder, "..", "secret.txt"), "secret");
  await symlink(join(folder, "..", "secret.txt"), join(folder, "link.txt"));
  return folder;
}

describe("the page", () => {
  let server: OpenServer;
  beforeAll(async () => {
    server = await openHttpServer({ webUiDir: await makeWebUi(), version: "1.2.3" });
  });

  // A path without a file to serve gets the page with status 200, not a 404. That includes the
  // folder "/assets", and "/api/health" as soon as a query follows it.
  it.each([
    ["/", "the page", "text/html", "no-store"],
    ["/index.html?x=1", "the page", "text/html", "no-store"],
    ["/project/site", "the page", "text/html", "no-store"],
    ["/api/health?x=1", "the page", "text/html", "no-store"],
    ["/assets/main.0123abcd.js", "run()", "application/javascript", "public, max-age=31536000, immutable"],
    ["/assets/main-DxY_12ab.js", "run()", "application/javascript", "no-cache"],
    ["/favicon.svg", "<svg/>", "image/svg+xml", "no-cache"],
    ["/../secret.txt", "the page", "text/html", "no-store"],
    ["/link.txt", "the page", "text/html", "no-store"],
    ["/assets", "the page", "text/html", "no-store"],
  ])("answers %s", async (path, text, type, caching) => {
    const answer = await ask(server, path);
    expect(answer).toMatchObject({
      status: 200,
      text,
      headers: { "content-type": type, "cache-control": caching },
    });
  });

  it("reports its name and version to programs", async () => {
    const { status, text } = await ask(server, "/api/health");
    expect([status, JSON.parse(text)]).toEqual([
      200,
      { app: "plenara", version: "1.2.3", owner: expect.any(String) },
    ]);
  });

  it.each([
    ["/api/health", {}],
    ["/trpc/trust.list", {}],
    ["/", { "sec-fetch-site": "cross-site" }],
  ])("refuses %s for other origins and sends no headers that would allow them", async (path, headers) => {
    const origin = "http://example.test";
    const refused = await ask(server, path, { origin, ...headers });
    expect([refused.status, refused.text]).toEqual([403, "Forbidden"]);
    // Without such headers, a browser keeps the response from scripts of the other origin.
    expect(Object.keys(refused.headers).join()).not.toContain("access-control");
  });

  // An image tag or a followed link can send a GET without any script, and the browser then names
  // that use in `sec-fetch-dest`. Calls made with `fetch` send "empty".
  it.each([
    ["image", 403],
    ["document", 403],
    ["empty", 200],
  ])("answers a procedure only if the browser asks for no image or document: %s", async (use, status) => {
    const headers = { "sec-fetch-site": "same-origin", "sec-fetch-dest": use };
    expect((await ask(server, "/trpc/trust.list", headers)).status).toBe(status);
  });

  it.each(["/ws/terminal", "/trpc"])("opens no socket at %s for other origins", async (path) => {
    // Resolves with the outcome in both cases, so that a refusal can be compared like a success.
    const open = (origin: string) =>
      new Promise<string>((resolve) => {
        const socket = new WebSocket(`ws://127.0.0.1:${server.port}${path}?x=1`, { origin });
        socket.on("open", () => {
          socket.close();
          resolve("open");
        });
        socket.on("error", (error) => resolve(error.message));
      });
    // The server drops the connection without an HTTP response, which the client reports in these
    // words.
    expect(await open("http://localhost:1")).toBe("socket hang up");
    expect(await open(server.url)).toBe("open");
  });
});

describe("starting and closing", () => {
  it("reports that the port is taken", async () => {
    const { port } = await openHttpServer();
    // The pattern ends where the system's own message begins, so this also checks that the
    // explanation is put in front of it and doesn't replace it.
    await expect(openHttpServer({ port })).rejects.toMatchObject({
      code: "EADDRINUSE",
      message: expect.stringMatching(
        `^port ${port} is already in use \\(another plenara instance still shutting down\\?\\): listen`,
      ),
    });
  });

  it("reports that it is closing, so that programs don't mistake it for a healthy server", async () => {
    const server = await openHttpServer();
    // The server keeps listening after this step, so the health request still gets through and can
    // say that the server is closing.
    server.beginClosing();
    const { status, text } = await ask(server, "/api/health");
    expect([status, JSON.parse(text)]).toEqual([503, { closing: true }]);
  });

  it("closes only once, and quickly even if clients keep their connections open", async () => {
    const server = await openHttpServer();
    // Never sends a request. The empty handler is needed because an error event without a listener
    // would fail the test when the server cuts the connection.
    const idle = connect(server.port, "127.0.0.1").on("error", () => {});
    const socket = new WebSocket(`ws://127.0.0.1:${server.port}/ws/terminal`);
    await new Promise((resolve) => socket.once("open", resolve));
    const begin = performance.now();
    // Compares the promises themselves: the second call must join the shutdown that the first one
    // began.
    expect(server.close()).toBe(server.close());
    await server.close();
    // After two seconds, the server would stop waiting for open connections.
    expect(performance.now() - begin).toBeLessThan(2_000);
    idle.destroy();
  });

  it("runs jobs from when it listens until it closes", async () => {
    const stopped = vi.fn();
    // Listens for the abort on every run's signal, so that the test sees whether closing reaches
    // the job.
    const run = vi.fn((signal: AbortSignal) => signal.addEventListener("abort", stopped));
    const server = await openHttpServer({ jobs: [{ tag: "test", failure: "failed", everyMs: 10, run }] });
    await expect.poll(() => run.mock.calls.length).toBeGreaterThan(2);
    server.beginClosing();
    // Read right after `beginClosing`, with no wait in between. The 50 ms that follow would leave
    // room for about five more runs at one every 10 ms, so a timer that was still going would
    // raise the count.
    const runs = run.mock.calls.length;
    expect(stopped).toHaveBeenCalled();
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(run).toHaveBeenCalledTimes(runs);
  });
});
