/*
 * Starts, uses and stops the embedded studio from a test build, inside a sandbox whose data folder
 * receives the files that the tests read back. The module keeps its one run in shared state, so
 * each test has to end with a stop. Log lines written with console.error are collected, which lets
 * the tests compare the exact warnings.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, type Sandbox, STUDIO_BUILD } from "../../../test/bench/index.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { embeddedStudio, startEmbeddedStudio, stopEmbeddedStudio } from "./embedded-studio.js";
import { editorBase } from "./studio-status.js";

let sandbox: Sandbox;
let logged: string[];
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  vi.stubEnv("PLENARA_STUDIO_DIR", STUDIO_BUILD);
  logged = [];
  vi.spyOn(console, "error").mockImplementation((line: string) => {
    if (!line.startsWith("[studio] embedded studio on")) logged.push(line);
  });
});
afterEach(async () => {
  // Stop first: a run left over would be returned by the next test's start, and its warnings would
  // no longer be collected.
  await stopEmbeddedStudio();
  vi.restoreAllMocks();
});

const config = defaultConfig();
const studioFile = (name: string) => join(sandbox.dataDir, "studio", name);

describe("the embedded studio", () => {
  it("gets its folders, starts once and closes once", async () => {
    // Not awaited yet, so that editorBase meets a studio that is still starting. The blank designs
    // folder is trimmed to nothing and adds no third root.
    const starting = startEmbeddedStudio(
      { ...config, studioDesignsDir: "  " },
      { findAgent: async () => null },
    );
    const base = await editorBase(config);
    const studio = await starting;
    expect(base).toEqual({ base: studio?.url, source: "embedded" });
    expect(await startEmbeddedStudio(config)).toBe(studio);
    expect(studio?.version).toMatchObject({ commit: "abc1234" });

    const clone = join(sandbox.dataDir, "dna-git");
    const roots = [
      { dir: clone, kind: "dna" },
      { dir: getDefaultWorktreeDir(), kind: "worktrees" },
    ];
    const options: Record<string, unknown> = JSON.parse(readFileSync(studioFile("options.json"), "utf8"));
    expect(options).toMatchObject({ port: 0, designsRoots: roots, dnaDir: clone, fal: false });
    expect(options.editorDir).toBe(join(STUDIO_BUILD, "editor", "build"));
    expect(options).not.toHaveProperty("claudeBin");

    await stopEmbeddedStudio();
    expect(existsSync(studioFile("closed"))).toBe(true);
    expect(await editorBase(config)).toEqual({ base: null, source: null, bundled: true });
    await stopEmbeddedStudio();
    expect(logged).toEqual([]);
  });

  it("doesn't block this thread, and a crash ends only the studio", async () => {
    const studio = await startEmbeddedStudio(config);
    let ticks = 0;
    const ticking = setInterval(() => {
      ticks += 1;
    }, 5);
    // At one tick per 5 ms, 300 ms leave room for about 60 ticks. Requiring more than 5 tolerates
    // a slow machine.
    await fetch(`${studio?.url}/compute?ms=300`);
    clearInterval(ticking);
    expect(ticks).toBeGreaterThan(5);

    await fetch(`${studio?.url}/crash`).catch(() => undefined);
    // The run is forgotten on the thread's exit, which follows its error event, so the warning is
    // logged by then.
    await vi.waitFor(() => expect(embeddedStudio()).toBeNull(), 10_000);
    expect(logged).toEqual(["[studio] the embedded studio ended: out of colours"]);
    expect(await startEmbeddedStudio(config)).not.toBeNull();
  });

  it.each([
    ["hangs", "it took over 0.2 s", 200],
    ["fails", "no port", undefined],
  ])("isn't available if it %s", async (how, reason, startLimitMs) => {
    // Set this before the start, because a worker copies the environment when it is created.
    vi.stubEnv("STUDIO_STAND_IN", how);
    expect(await startEmbeddedStudio(config, { startLimitMs })).toBeNull();
    expect(logged).toEqual([`[studio] the embedded studio did not start: ${reason}`]);
    expect(embeddedStudio()).toBeNull();
  });

  it("logs nothing if this build has no studio", async () => {
    expect(await startEmbeddedStudio(config, { dir: sandbox.root })).toBeNull();
    expect(logged).toEqual([]);
  });
});
