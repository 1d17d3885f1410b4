import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { build, type Metafile, stop } from "esbuild";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { CoworkerStore } from "../cowork/coworker-store.js";
import { ProjectRegistry } from "../projects/project-registry.js";
import { SessionManager } from "./session-manager.js";

const PROCESSES = 8;

/** A program that changes the stores, as a hook command or a second command line does. */
const WRITER = `
  import { ProjectRegistry } from "./server/store/projects/project-registry.js";
  import { SessionManager } from "./server/store/sessions/session-manager.js";

  const [job, name] = process.argv.slice(2);
  const sessions = new SessionManager("site");
  const jobs = {
    async sessions() {
      await sessions.create(name, "/w");
      for (let i = 1; i <= 10; i++) await sessions.updateActivity(i % 2 ? "shared" : name, name + i);
    },
    async projects() {
      const registry = new ProjectRegistry();
      await registry.add("/home/ann/" + name, name);
      await registry.add("/home/ann/same-" + name, "Same").then(() => console.log("won"), (error) => console.log(error.message));
    },
    async cowork() {
      // No hook needs it.
      const { CoworkerStore } = await import("./server/store/cowork/coworker-store.js");
      const store = new CoworkerStore(process.env.PLENARA_DATA_DIR);
      for (let i = 0; i < 5; i++) await store.create({ type: "chat", title: name + i, input: null });
    },
  };
  await jobs[job]();
`;

const program = join(fileSandbox().root, "writer.mjs");
let modules: string[];

/** Returns the modules that are loaded at the start, without dynamic imports. */
function loadedAtStart({ inputs }: Metafile): string[] {
  const loaded = new Set(["<stdin>"]);
  for (const file of loaded) {
    const imports = inputs[file]?.imports ?? [];
    for (const { path, kind } of imports) if (kind !== "dynamic-import") loaded.add(path);
  }
  return [...loaded];
}

beforeAll(async () => {
  const result = await build({
    stdin: { contents: WRITER, resolveDir: process.cwd() },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
    metafile: true,
    logLevel: "error",
  });
  modules = loadedAtStart(result.metafile);
  await stop();
});

beforeEach(() => {
  process.env.PLENARA_DATA_DIR = mkdtempSync(join(fileSandbox().root, "data-"));
  mkdirSync(join(process.env.PLENARA_DATA_DIR, "projects", "site"), { recursive: true });
});

const names = Array.from({ length: PROCESSES }, (_, index) => `p${index}`);

/** Runs the job in all processes at once and returns what each printed. */
function runAll(job: string): Promise<string[]> {
  const run = promisify(execFile);
  return Promise.all(
    names.map(async (name) => (await run(process.execPath, [program, job, name])).stdout.trim()),
  );
}

describe("processes that write at once", () => {
  it("lose no session and no last activity", async () => {
    const sessions = new SessionManager("site");
    await sessions.create("shared", "/w");
    await runAll("sessions");
    const all = await sessions.list();
    expect(Object.keys(all).sort()).toEqual([...names, "shared"]);
    for (const name of names) expect(all[name]?.latestActivity?.text).toBe(`${name}10`);
    expect(all.shared?.latestActivity?.text).toMatch(/^p\d9$/);
  });

  it("add only one project with the same name, and give each project its own position", async () => {
    const answers = await runAll("projects");
    expect(answers.filter((answer) => answer === "won")).toHaveLength(1);
    expect(new Set(answers)).toEqual(
      new Set(["won", 'A project named "same" is already on this machine. Choose another name.']),
    );
    const projects = await new ProjectRegistry().list();
    expect(projects.map((project) => project.position)).toEqual([...names.keys(), PROCESSES]);
  });

  it("lose no Cowork item", async () => {
    await runAll("cowork");
    expect(await new CoworkerStore(process.env.PLENARA_DATA_DIR ?? "").list()).toHaveLength(PROCESSES * 5);
    expect(readdirSync(join(process.env.PLENARA_DATA_DIR ?? "", "coworker"))).toEqual(["items.json"]);
  });
});

it("a hook command loads no package for the stores", () => {
  expect(modules.length).toBeGreaterThan(10);
  expect(modules.filter((module) => module.includes("node_modules"))).toEqual([]);
});
