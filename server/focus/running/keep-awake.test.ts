import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { answerTool, openSandbox, type Sandbox, toolCalls } from "../../../test/bench/index.js";
import { KeepAwake } from "./keep-awake.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

it("keeps the computer awake with a single process, and ends it afterwards", async () => {
  answerTool(sandbox, { tool: "systemd-inhibit", hang: true });
  const keepAwake = new KeepAwake("linux");
  keepAwake.set(true);
  // The second call finds the helper of the first and starts nothing, so one tool call is
  // expected.
  keepAwake.set(true);
  await expect.poll(() => toolCalls(sandbox, "systemd-inhibit")).toHaveLength(1);
  expect(toolCalls(sandbox, "systemd-inhibit")[0]?.args).toContain(`--pid=${process.pid}`);
  keepAwake.set(false);
  expect(keepAwake.active).toBe(false);
});

it("logs only once that the program is missing", async () => {
  vi.stubEnv("PATH", join(sandbox.root, "empty"));
  const said = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const keepAwake = new KeepAwake("linux");
  // In the first round the failed start arrives later as an event, hence the poll. In the second,
  // the instance remembers the failure and doesn't spawn again.
  for (let times = 0; times < 2; times++) {
    keepAwake.set(true);
    await expect.poll(() => keepAwake.active).toBe(false);
  }
  expect(said.mock.calls).toEqual([
    ["[keep-awake] systemd-inhibit is not installed; the computer may sleep while Claude works"],
  ]);
});
