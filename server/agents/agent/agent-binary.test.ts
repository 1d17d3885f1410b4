import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { filePlace } from "../../../test/bench/index.js";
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

/** A machine whose agent lies where its installer put it, off the search path. */
function installOffPath(): string {
  const { home, binDir, env } = filePlace();
  const folder = join(home, ".local", "bin");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "claude"), `#!/bin/sh\necho "$@"\n`);
  chmodSync(join(folder, "claude"), 0o755);
  vi.stubEnv("PATH", (env.PATH ?? "").replace(`${binDir}${delimiter}`, ""));
  return join(folder, "claude");
}

describe("the agent's program", () => {
  it("is started by its name also when only the installer's folder has it", async () => {
    const path = installOffPath();
    expect(claudeBinSync()).toBe(path);
    expect(buildClaudeSpawn(path, ["--version"])).toEqual({ command: "claude", args: ["--version"] });
    const run = await runClaude(["a b", "c"], { timeoutMs: 60_000 });
    expect(run).toEqual({ end: "exited", exitCode: 0, stdout: "a b c\n", stderr: "" });
  });

  it("is remembered until it is asked for again", async () => {
    expect(claudeBinSync()).toBe(join(filePlace().binDir, "claude"));
    const path = installOffPath();
    expect(claudeBinSync()).toBe(join(filePlace().binDir, "claude"));
    expect(await resolveClaudeBinary()).toBe(path);
    resetClaudeBinCache();
    expect(claudeBinSync()).toBe(path);
  });

  it("leaves the order of the search path as it is", () => {
    expect(withAgentFolder({ PATH: "/a:/b", X: "1" }, "/c/claude")).toEqual({ PATH: "/a:/b:/c", X: "1" });
    expect(withAgentFolder({ PATH: "/c:/b" }, "/c/claude").PATH).toBe("/c:/b");
  });
});
