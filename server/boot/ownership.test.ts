import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { createServer as createHttpServer } from "node:http";
import { createServer } from "node:net";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { freePort, openSandbox, type Sandbox } from "../../test/bench/index.js";
import {
  acquireServerOwnership,
  assertNotOwned,
  findLiveOwner,
  type OwnerRecord,
  readOwnerRecord,
  releaseServerOwnership,
  waitForClosingServer,
} from "./ownership.js";
import { isAnswered } from "./sign-of-life.js";

let sandbox: Sandbox;
let port: number;
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  port = await freePort();
});

afterEach(() => void vi.restoreAllMocks());

const ownerFile = () => join(sandbox.dataDir, "owner.json");
const write = (record: object) => writeFileSync(ownerFile(), JSON.stringify(record));

/** Starts another process, which runs until the test ends, and returns its id. */
function otherProcess(): number {
  const child = spawn("sleep", ["60"]);
  sandbox.onClose(() => child.kill("SIGKILL"));
  return child.pid ?? 0;
}

/** Occupies the port with a server that isn't ours. */
async function takePort(): Promise<void> {
  const server = createServer();
  sandbox.onClose(() => server.close());
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
}

const recordOf = (more: Partial<OwnerRecord> = {}): OwnerRecord => ({
  pid: otherProcess(),
  port,
  version: "1.0.0",
  startedAt: "2026-01-01T00:00:00.000Z",
  ...more,
});

describe("acquireServerOwnership", () => {
  it("makes the next start wait until this server listens, and then refuses it", async () => {
    const { record, release } = await acquireServerOwnership(port, "1.0.0");
    expect(await readOwnerRecord()).toEqual(record);
    expect(record).toMatchObject({ pid: process.pid, port, version: "1.0.0" });

    const second = acquireServerOwnership(port, "1.0.0").then(
      (ownership) => ownership,
      (error: unknown) => error,
    );
    const other = recordOf();
    write(other);
    await takePort();
    await release();
    expect(await second).toMatchObject({
      name: "ServerOwnershipError",
      code: "SERVER_OWNED",
      pid: other.pid,
      port,
      message: `Another plenara server (pid ${other.pid}) already owns this data directory on port ${port}`,
    });
    expect(await findLiveOwner()).toEqual(other);
    expect(existsSync(`${ownerFile()}.lock`)).toBe(false);
  });

  it.each([
    ["of a process that is gone", () => ({ pid: 2 ** 22 + 1 }), true],
    ["of a server that no longer listens", () => ({}), false],
    ["of this very process", () => ({ pid: process.pid }), true],
    ["without a process", () => ({ pid: 0 }), true],
    ["with half a process", () => ({ pid: 1.5 }), true],
    ["with a port that is none", () => ({ port: 70_000 }), true],
  ])("takes over a record %s at once", { timeout: 5_000 }, async (_, more, isPortTaken) => {
    write(recordOf(more()));
    if (isPortTaken) await takePort();
    const { release } = await acquireServerOwnership(port, "2.0.0");
    await release();
    expect(await readOwnerRecord()).toMatchObject({ pid: process.pid, version: "2.0.0" });
  });
});

it("takes over at once from a dead server on this computer, even if the computer's name has changed", {
  timeout: 5_000,
}, async () => {
  const { record, release } = await acquireServerOwnership(port, "1.0.0");
  await release();
  write({ ...record, pid: 2 ** 22 + 1, host: "Here.example.com" });
  expect(await findLiveOwner()).toBeNull();
});

describe("a server on another computer", () => {
  it("is asked whether it is running, and prevents the start if it answers", async () => {
    const { release } = await acquireServerOwnership(port, "1.0.0");
    await release();
    const { mtimeMs } = statSync(ownerFile());
    await sleep(100);
    expect(statSync(ownerFile()).mtimeMs).toBe(mtimeMs);
    vi.stubEnv("TMPDIR", sandbox.home);
    // Nothing listens on the port, so the server can only be found through its file.
    await expect(findLiveOwner()).rejects.toMatchObject({
      pid: null,
      message: `Plenara already runs on ${hostname()} with the same data. End its agents there and stop it first.`,
    });
    await releaseServerOwnership();
  });

  it("is waited for only once, and then considered dead", { timeout: 5_000 }, async () => {
    write(recordOf({ host: "elsewhere" }));
    expect(await isAnswered(ownerFile(), "elsewhere", 300)).toBe(false);
    const { release } = await acquireServerOwnership(port, "2.0.0");
    await release();
  });
});

it.each([
  ["a server of another account", 1_000, 403, ""],
  ["another program", 0, 200, "<title>My shop</title>"],
  ["another program that has no such page", 1_000, 404, "Not Found"],
])("doesn't consider %s the owner because it uses the port now", async (_, account, status, body) => {
  vi.spyOn(process, "geteuid").mockReturnValue(account);
  write(recordOf());
  const server = createHttpServer((_request, response) => response.writeHead(status).end(body));
  sandbox.onClose(() => server.close());
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  expect(await findLiveOwner()).toBeNull();
});

it("waits for a server that is closing", async () => {
  write(recordOf());
  let asked = 0;
  const server = createHttpServer((_request, response) => {
    response.writeHead(503).end('{"closing":true}');
    if (++asked === 5) server.close();
  });
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  await expect(assertNotOwned()).rejects.toThrow("already owns");
  await waitForClosingServer(30_000);
  await assertNotOwned();
});

it("releaseServerOwnership deletes only its own record", async () => {
  const other = recordOf();
  write(other);
  await releaseServerOwnership();
  expect(JSON.parse(readFileSync(ownerFile(), "utf8"))).toEqual(other);
  const notes = () => readdirSync(tmpdir()).filter((name) => /^plenara-[0-9a-f]{64}$/.test(name));
  const { release } = await acquireServerOwnership(port, "1.0.0");
  await release();
  expect(notes()).toHaveLength(1);
  await releaseServerOwnership();
  expect(existsSync(ownerFile())).toBe(false);
  expect(notes()).toEqual([]);
});
