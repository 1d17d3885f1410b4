import { expect, it } from "vitest";
import { openSandbox, steerAgent } from "../../../test/bench/index.js";
import { chipClaudeProblem } from "./chip-claude.js";

it("refuses to run chips until Claude is new enough", async () => {
  const { agentDir } = openSandbox({ apply: true });
  steerAgent(agentDir, { version: "2.1.256" });
  expect(await chipClaudeProblem()).toMatch(
    /^Chips need Claude Code 2\.1\.257 or newer, and .* has 2\.1\.256\./,
  );
  steerAgent(agentDir, { version: "2.1.257" });
  expect(await chipClaudeProblem()).toBeNull();
});
