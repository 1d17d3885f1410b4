import { createServer, type RequestListener } from "node:http";
import { expect, it, onTestFinished } from "vitest";
import { freePort } from "../../test/bench/index.js";
import { findFreePort, probeOwnerHealth, probeServerHealth } from "./probes.js";

async function listen(answer: RequestListener, port?: number): Promise<number> {
  const server = createServer(answer);
  const taken = port ?? (await freePort());
  await new Promise<void>((resolve) => server.listen(taken, "127.0.0.1", resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return taken;
}

const OURS = JSON.stringify({ app: "plenara", version: "1.2.3" });

it.each([
  ["a server of ours", 200, OURS, "voxbury", { version: "1.2.3" }],
  ["one that fails", 500, OURS, "voxbury", null],
  ["one that closes", 503, '{"closing":true}', "closing", "closing"],
  ["an older build", 200, "<title>ORVELLO</title>", "legacy-voxbury", null],
  ["other JSON", 200, '{"app":"shop"}', "foreign", null],
] as const)("knows %s by its answer", async (_, status, body, holder, health) => {
  const port = await listen((_request, response) => response.writeHead(status).end(body));
  expect(await probeServerHealth(port)).toBe(holder);
  expect(await probeOwnerHealth(port)).toEqual(health);
});

it("gives up on a program that begins an answer and never ends it", async () => {
  const port = await listen((_request, response) => response.writeHead(200).write("plen"));
  expect(await probeServerHealth(port, 100)).toBe("unresponsive");
  expect(await probeOwnerHealth(port, 100)).toBeNull();
});

it("takes the first free port above", async () => {
  const port = await freePort();
  await listen(() => undefined, port + 1);
  expect(await findFreePort(port)).toBeGreaterThan(port + 1);
  expect(await findFreePort(port)).toBeLessThanOrEqual(port + 20);
});
