/*
 * Runs the preparation of a process once in a sandbox and checks what it leaves on disk, in
 * `process.env` and in the returned configuration.
 */
import { chmod, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../test/bench/index.js";
import { prepareRuntime } from "./runtime.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

it("writes the defaults, makes the data directory private and removes the variables of the agent that started us", async () => {
  process.env.CLAUDE_CODE_MESSAGING_SOCKET = "/tmp/agent";
  process.env.CLAUDE_CODE_MESSAGING_TOKEN = "token";
  const cache = join(sandbox.dataDir, "cache.json");
  await writeFile(cache, "{}");
  // Both modes start wider than expected below, so the checks pass only if the preparation has
  // narrowed them.
  await chmod(cache, 0o644);
  await chmod(sandbox.dataDir, 0o755);

  const config = await prepareRuntime();
  expect(JSON.parse(await readFile(join(sandbox.dataDir, "config.json"), "utf8"))).toEqual(config);
  expect(config.port).toBe(7890);
  // The mask drops the file type bits that `mode` also holds.
  expect((await stat(sandbox.dataDir)).mode & 0o777).toBe(0o700);
  expect((await stat(cache)).mode & 0o777).toBe(0o600);
  expect(Object.keys(process.env).filter((name) => name.startsWith("CLAUDE_CODE_MESSAGING"))).toEqual([]);
});
