import { execFileSync } from "node:child_process";
import { existsSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, readdir, rm, stat, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { agentEvent, fileSandbox, git, makeRepo, steerAgent } from "../../../test/bench/index.js";
import { DevServerRuns } from "./dev-server-runs.js";

/**
 * A dev server whose child process serves, ignores SIGTERM and prints its address in two pieces. The parent process
 * only waits for it.
 */
const DEV_SERVER = {
  "dev.mjs": `import { spawn } from "node:child_process";
    spawn(process.execPath, ["serve.mjs"], { stdio: "inherit" });`,
  "serve.mjs": `import { createServer } from "node:http";
    process.on("SIGTERM", () => {});
    const server = createServer().listen(0, "127.0.0.1", () => {
      console.log("Read https://docs.example.test/start first");
      process.stdout.write("Ready on \\x1b[36mhttp://localhost:");
      setTimeout(() => console.log(server.address().port + "/app\\x1b[39m."), 200);
    });`,
  "quiet.mjs": `import { createServer } from "node:http";
    createServer().listen(0, "127.0.0.1");`,
};

const sandbox = fileSandbox();
const projectId = "shop";
const copy = join(sandbox.runDir, projectId);
let repoPath: string;
let open: DevServerRuns;

afterEach(() => open.stopAll());

beforeEach(async () => {
  // Use a new repository for each test, as if the user had cloned the project again.
  repoPath = await makeRepo({ files: DEV_SERVER, run: ["branch draft"] });
});

const propose = (answer: object) => steerAgent(sandbox.agentDir, { printAnswers: [{ answer }] });

/** With the default times, the ports are never searched, so the address must come from the server's output. */
function openRuns(times = { searchMs: 60_000, pollMs: 60_000 }) {
  const runs = new DevServerRuns(times);
  open = runs;
  return { runs, start: (branch = "draft") => runs.start({ projectId, repoPath, branch }) };
}

const stubbornChildren = () =>
  execFileSync("ps", ["-A", "-o", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.endsWith(" serve.mjs"));

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

it("reports a run from the installation to the address, and leaves nothing behind when it's stopped", async () => {
  const { runs, start } = openRuns();
  propose({ command: "node dev.mjs", install: "echo installing; until [ -e go ]; do sleep 0.05; done" });
  const starting = start();
  expect(runs.get(projectId)).toMatchObject({ status: "starting", branch: "draft" });
  await eventually(() => runs.get(projectId)?.log.at(-1)).toBe("installing");
  expect(runs.get(projectId)?.status).toBe("installing");
  writeFileSync(join(copy, "go"), "");

  const state = await starting;
  expect(state).toMatchObject({ status: "running", command: "node dev.mjs", error: null });
  await eventually(() => state.url).toMatch(/^http:\/\/localhost:\d+\/app$/);
  // The run hasn't checked out the branch itself, so that the user and the cards still can.
  await git(repoPath, "checkout", "--quiet", "draft");

  expect(stubbornChildren()).toHaveLength(1);
  expect(await runs.stop(projectId)).toMatchObject({ status: "stopped", url: null });
  expect(stubbornChildren()).toEqual([]);
  expect([runs.get(projectId), await runs.stop(projectId)]).toEqual([null, null]);

  await git(repoPath, "commit", "--quiet", "--allow-empty", "-m", "More");
  await start();
  expect(await git(copy, "rev-parse", "HEAD")).toBe(await git(repoPath, "rev-parse", "draft"));
});

it("runs with the settings that git ignores, but hides them from the agent and from links", async () => {
  const away = await mkdtemp(join(sandbox.tmpDir, "away-"));
  await symlink(away, join(repoPath, "out"));
  const files = { ".gitignore": ".env*\nnode_modules/\n", "api/a.txt": "a", "web/.env": "branch" };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(repoPath, path)), { recursive: true });
    await writeFile(join(repoPath, path), text);
  }
  await git(repoPath, "add", "--force", ...Object.keys(files), "out");
  await git(repoPath, "commit", "--quiet", "-m", "Settings");
  await git(repoPath, "rm", "--quiet", "--cached", "web/.env");
  await rm(join(repoPath, "out"));
  for (const folder of ["out", "node_modules/a"]) await mkdir(join(repoPath, folder), { recursive: true });
  const own = [".env", "api/.env.local", "web/.env", "out/.env", "node_modules/a/.env"];
  for (const path of own) await writeFile(join(repoPath, path), "own", { mode: 0o600 });
  await symlink("gone", join(repoPath, ".env.dead"));

  const { runs, start } = openRuns();
  const show = "cat .env api/.env.local web/.env; echo; sleep 60";
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { command: show }, delayMs: 500 }] });
  const starting = start("main");
  await agentEvent(sandbox.agentDir, "start", ({ cwd }) => cwd === copy);
  expect(existsSync(join(copy, ".env"))).toBe(false);
  const state = await starting;
  await eventually(() => state.log.join("")).toBe("ownownbranch");
  expect([await readdir(away), existsSync(join(copy, "node_modules"))]).toEqual([[], false]);
  expect((await stat(join(copy, ".env"))).mode & 0o777).toBe(0o600);
  await runs.stop(projectId);
  expect(await readdir(join(copy, "api"))).toEqual(["a.txt"]);
  expect(await git(copy, "status", "--porcelain")).toBe("");
});

it("replaces a project's run, even if that is still being prepared", async () => {
  const { runs, start } = openRuns();
  propose({ command: "node dev.mjs" });
  const states = await Promise.all([start(), start("main"), start("draft")]);
  expect(states.map(({ status }) => status)).toEqual(["stopped", "stopped", "running"]);
  expect(await start("main")).toMatchObject({ status: "running" });
  await eventually(() => runs.get(projectId)?.url).toBeTruthy();
  expect(stubbornChildren()).toHaveLength(1);
});

it("can be stopped while the agent is still looking for the command", async () => {
  const { runs, start } = openRuns();
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: {}, delayMs: 60_000 }] });
  const starting = start();
  await agentEvent(sandbox.agentDir, "start", ({ cwd }) => cwd === copy);
  await runs.stop(projectId);
  expect(await starting).toMatchObject({ status: "stopped", error: null });
});

it.each([
  ["nothing to run", { command: null }, /^Could not find anything to run/],
  [
    "a failed installation",
    { command: "true", install: "exit 3" },
    "Dependency install failed: Command failed: exit 3",
  ],
  ["a server that ends", { command: "echo oops; exit 1" }, "Server exited with code 1."],
])("keeps a failed run: %s", async (_, answer, error) => {
  const { runs, start } = openRuns();
  propose(answer);
  await start();
  await eventually(() => runs.get(projectId)).toMatchObject({
    status: "failed",
    error: expect.stringMatching(error),
  });
});

it("refuses a branch name that git would take for an option", async () => {
  const { runs, start } = openRuns();
  await expect(start("--force")).rejects.toThrow('"--force" is not a valid branch name');
  expect(runs.get(projectId)).toMatchObject({ status: "failed" });
});

it("finds the address of a silent server by its port", async () => {
  const { start } = openRuns({ searchMs: 60_000, pollMs: 20 });
  propose({ command: "node quiet.mjs" });
  const state = await start();
  await eventually(() => state.url).toMatch(/^http:\/\/localhost:\d+$/);
});

it.each([
  ["the agent's guess", "http://localhost:4000", "http://localhost:4000"],
  ["a foreign address", null, "https://shop.example.test/"],
])("uses %s if the search finds nothing", async (_, expectedUrl, url) => {
  const { start } = openRuns({ searchMs: 300, pollMs: 100 });
  propose({ command: "echo Open https://shop.example.test/; sleep 60", expectedUrl });
  const state = await start();
  expect(state.url).toBeNull();
  await eventually(() => state.url).toBe(url);
});
