/*
 * Tests the probes against real HTTP servers on this machine. `listen` starts a server with a
 * given answer, and each answer goes to both probes, because they judge it differently:
 * `probeServerHealth` says who holds the port, while `probeOwnerHealth` returns a version,
 * "closing" or null.
 */
import { createServer, type RequestListener } from "node:http";
import { expect, it, onTestFinished } from "vitest";
import { dataOwner } from "../../server/store/data-owner.js";
import { freePort, openSandbox } from "../../test/bench/index.js";
import { findFreePort, probeOwnerHealth, probeServerHealth } from "./probes.js";

async function listen(answer: RequestListener, port?: number): Promise<number> {
  const server = createServer(answer);
  const taken = port ?? (await freePort());
  await new Promise<void>((resolve) => server.listen(taken, "127.0.0.1", resolve));
  // Open connections are cut as well, because the unfinished answer in a test below would
  // otherwise keep its server from closing.
  onTestFinished(() => void server.close().closeAllConnections());
  return taken;
}

const health = (more = {}) => JSON.stringify({ app: "plenara", version: "1.2.3", ...more });

// The last two columns are the results of `probeServerHealth` and `probeOwnerHealth`. With status
// 500 our own server is still recognized as the holder, but gives the owner probe null. A server
// of other data is "foreign", yet its version is returned.
it.each([
  ["a server of ours", 200, health({ owner: "OURS" }), "voxbury", { version: "1.2.3" }],
  ["one that fails", 500, health({ owner: "OURS" }), "voxbury", null],
  ["one of other data", 200, health({ owner: "0af1" }), "foreign", { version: "1.2.3" }],
  ["one of another account", 403, "This Plenara belongs to another account.", "foreign", null],
  ["one that doesn't say whose it is", 200, health(), "legacy-voxbury", { version: "1.2.3" }],
  ["one that closes", 503, '{"closing":true}', "closing", "closing"],
  ["an older build", 200, "<title>ORVELLO</title>", "legacy-voxbury", null],
  ["other JSON", 200, '{"app":"shop"}', "foreign", null],
] as const)("recognizes %s by its answer", async (_, status, body, holder, owner) => {
  openSandbox({ apply: true });
  // The owner is filled in here because the table is built before the sandbox is open. Bodies
  // without `OURS` stay unchanged.
  const text = body.replace("OURS", await dataOwner());
  const port = await listen((_request, response) => response.writeHead(status).end(text));
  expect(await probeServerHealth(port)).toBe(holder);
  expect(await probeOwnerHealth(port)).toEqual(owner);
});

it("gives up on a program that never finishes its answer", async () => {
  // The headers and four characters arrive, but the answer never ends, so a limit on the headers
  // alone wouldn't be enough.
  const port = await listen((_request, response) => response.writeHead(200).write("plen"));
  expect(await probeServerHealth(port, 100)).toBe("unresponsive");
  expect(await probeOwnerHealth(port, 100)).toBeNull();
});

it("finds the first free port above", async () => {
  const port = await freePort();
  // Occupies the first candidate. If `port` is 5000, 5001 is taken and the result has to lie
  // between 5002 and 5020, which leaves room for other busy ports.
  await listen(() => undefined, port + 1);
  expect(await findFreePort(port)).toBeGreaterThan(port + 1);
  expect(await findFreePort(port)).toBeLessThanOrEqual(port + 20);
});
