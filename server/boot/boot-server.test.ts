/*
 * Starts real servers on a sandboxed data directory and follows one from start to shutdown. The
 * second test depends on its order: it needs a healthy server first, then one that is held in the
 * middle of closing.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { freePort, openSandbox } from "../../test/bench/index.js";
import { bootServer } from "./boot-server.js";
import { findLiveOwner } from "./ownership.js";

it("doesn't start with an invalid port", async () => {
  const sandbox = openSandbox({ apply: true });
  // Users can edit the settings file, so it may contain a port like this.
  const config = Object.assign(defaultConfig(), { port: "banana" });
  const sentence = `The port can't be "banana". Choose a number from 1 to 65535`;
  await expect(bootServer({ config })).rejects.toThrow(sentence);
  // The port is checked before ownership is acquired, so a refused start leaves no owner file
  // behind.
  expect(existsSync(join(sandbox.dataDir, "owner.json"))).toBe(false);
});

it("serves until it is told to stop, and then says that it is closing", async () => {
  const sandbox = openSandbox({ apply: true });
  const port = await freePort();
  const timings = { checkpointCapMs: 300 };
  const server = await bootServer({ config: defaultConfig(), port, timings });
  sandbox.onClose(server.close);
  const health = async () => {
    const answer = await fetch(`${server.url}/api/health`);
    return [answer.status, await answer.json()];
  };
  expect(server).toMatchObject({ port, url: `http://127.0.0.1:${port}`, ctx: { port } });
  expect(await health()).toEqual([
    200,
    { app: "plenara", version: expect.any(String), owner: expect.any(String) },
  ]);
  expect(await findLiveOwner()).toMatchObject({ pid: process.pid, port });

  // This promise never settles, so recording the running sessions hangs. That keeps the server
  // closing long enough to see the 503, and shows that the shutdown ends anyway.
  vi.spyOn(server.ctx.registry, "listWithSlugs").mockReturnValue(new Promise(() => undefined));
  const end = server.shutdown();
  expect(await health()).toEqual([503, { closing: true }]);
  // `once` hands a second caller the same promise, so the shutdown doesn't run twice.
  expect(server.shutdown()).toBe(end);
  await end;
  expect(["owner.json", "owner.json.lock"].some((name) => existsSync(join(sandbox.dataDir, name)))).toBe(
    false,
  );
  await expect(health()).rejects.toThrow();
});
