import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import {
  buildClaudeSpawn,
  claudeBinSync,
  resetClaudeBinCache,
  resolveClaudeBinary,
  withAgentFolder,
} from "./agent-binary.js";
import { runClaude } from "./agent-run.js";

afterEach(() => {
  vi.unstubAllEnvs();
  resetClaudeBinCache();
});

/** Simulates a machine where the agent is in its installer's folder, but not on the search path. */
function installOffPath(): string {
  const { home, binDir, env } = fileSandbox();
  const folder = join(home, ".local", "bin");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "claude"), `#!/bin/sh\necho "$@"\n`);
  chmodSync(join(folder, "claude"), 0o755);
  vi.stubEnv("PATH", (env.PATH ?? "").replace(`${binDir}${delimiter}`, ""));
  return join(folder, "claude");
}

describe("finding and starting the agent", () => {
  it("starts it by its name even if only the installer's folder has it", async () => {
    const path = installOffPath();
    expect(claudeBinSync()).toBe(path);
    expect(buildClaudeSpawn(path, ["--version"])).toEqual({ command: "claude", args: ["--version"] });
    const run = await runClaude(["a b", "c"], { timeoutMs: 60_000 });
    expect(run).toEqual({ end: "exited", exitCode: 0, stdout: "a b c\n", stderr: "" });
  });

  it("remembers its path until the cache is reset", async () => {
    expect(claudeBinSync()).toBe(join(fileSandbox().binDir, "claude"));
    const path = installOffPath();
    expect(claudeBinSync()).toBe(join(fileSandbox().binDir, "claude"));
    expect(await resolveClaudeBinary()).toBe(path);
    resetClaudeBinCache();
    expect(claudeBinSync()).toBe(path);
  });

  it("keeps the order of the search path", () => {
    expect(withAgentFolder({ PATH: "/a:/b", X: "1" }, "/c/claude")).toEqual({ PATH: "/a:/b:/c", X: "1" });
    expect(withAgentFolder({ PATH: "/c:/b" }, "/c/claude").PATH).toBe("/c:/b");
  });
});
