import { chmodSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { openSandbox, steerAgent } from "../../../test/bench/index.js";
import { chipClaudeProblem } from "./chip-claude.js";

it("refuses to run chips while Claude doesn't report its version", async () => {
  const program = join(openSandbox({ apply: true }).binDir, "claude");
  rmSync(program);
  writeFileSync(program, "#!/bin/sh\nexec sleep 600\n");
  chmodSync(program, 0o755);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let problem: string | null | undefined;
  void chipClaudeProblem().then((found) => (problem = found));
  while (problem === undefined) {
    vi.advanceTimersByTime(100);
    await new Promise(setImmediate);
  }
  expect(problem).toBe("Claude Code didn't answer. Start the chip again.");
});

it("refuses to run chips until Claude is new enough", async () => {
  const { agentDir } = openSandbox({ apply: true });
  steerAgent(agentDir, { version: "2.1.256" });
  expect(await chipClaudeProblem()).toMatch(
    /^Chips need Claude Code 2\.1\.257 or newer, and .* has 2\.1\.256\./,
  );
  steerAgent(agentDir, { version: "2.1.257" });
  expect(await chipClaudeProblem()).toBeNull();
});
