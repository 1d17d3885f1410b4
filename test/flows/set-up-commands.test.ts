/*
 * Runs the commands that set up a machine, each as a process of its own in a new sandbox, and
 * compares the exit code, the output and the files that they leave behind. Most tests run a
 * command again after changing something in between, because a repeated run must recognize what is
 * already there and must not destroy what the user has. The runs of a test share nothing but the
 * files of the sandbox, its steered agent and the environment passed to them.
 */
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { openSandbox, openTeamCloud, runProgram, type Sandbox, steerAgent } from "../bench/index.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox();
});

it("cursor-install registers servers that the editor can start", async () => {
  const file = join(sandbox.home, ".cursor/mcp.json");
  const names = "  plenara-docs\n  plenara-memory\n";
  const install = () => runProgram(sandbox, ["cursor-install"]);
  expect(await install()).toMatchObject({ code: 0, stdout: `Updated ${file}\n${names}`, stderr: "" });
  expect(await install()).toMatchObject({ code: 0, stdout: `Already current: ${file}\n${names}` });

  // The space in the name shows that the folder is passed on as one word.
  const project = join(sandbox.home, "my site");
  mkdirSync(project);
  const echo = join(sandbox.home, "echo.mjs");
  writeFileSync(echo, "console.log(JSON.stringify(process.argv.slice(2)))");
  // The registered command takes a program and its arguments as the words that follow it, and
  // `args` holds node and the command line program. The test can therefore put its own script in
  // their place and see what the command adds.
  const { command, args } = JSON.parse(readFileSync(file, "utf8")).mcpServers["plenara-memory"];
  expect(args).toEqual([process.execPath, resolve("dist/cli.js")]);
  // Runs the registered command itself, like the editor does.
  const runner = join(sandbox.home, "run.mjs");
  // The runner starts its first argument as a program with the remaining ones. The child inherits
  // the output, so `runProgram` captures it, and also the working directory, which must show up
  // after `--folder`.
  writeFileSync(
    runner,
    'import { spawnSync } from "node:child_process"; spawnSync(process.argv[2], process.argv.slice(3), { stdio: "inherit" });',
  );
  const run = (...words: string[]) =>
    runProgram(sandbox, [command, ...words], { program: runner, cwd: project });
  expect((await run(process.execPath, echo, "a b")).stdout).toBe(
    `${JSON.stringify(["a b", "memory-mcp", "--folder", project, "--no-scope"])}\n`,
  );
  expect((await run(...args)).stderr).toBe(`memory-mcp: no project of the team owns ${project}; exiting.\n`);

  // A file that isn't valid JSON may hold something that the user still needs, so the command must
  // fail and name the file instead of replacing it.
  writeFileSync(file, "{");
  expect(await install()).toMatchObject({
    code: 1,
    stdout: "",
    stderr: expect.stringContaining(`Left ${file} alone: `),
  });
});

it("harness install runs the set-up once, and again only when forced", async () => {
  const harness = join(sandbox.home, "harness");
  mkdirSync(harness);
  const setup = join(harness, "setup.sh");
  // The script adds a line to `~/runs` each time, so that file counts the runs. It ends with the
  // number in `~/code`, which lets the test choose between success and failure without changing
  // the script.
  writeFileSync(setup, "#!/bin/sh\necho run >> ~/runs; echo linked; exit $(cat ~/code)\n");
  chmodSync(setup, 0o755);
  writeFileSync(join(sandbox.home, "code"), "0");
  steerAgent(sandbox.agentDir, { mcpServers: { context7: { command: "npx" } } });
  const install = (...words: string[]) =>
    runProgram(sandbox, ["harness", "install", ...words], { env: { PLENARA_HARNESS_DIR: harness } });

  const first = await install();
  expect(first).toMatchObject({ code: 0, stderr: "" });
  expect(first.stdout.split("\n")).toEqual([
    expect.stringMatching(/^Installing the team harness: .+ stays\.$/),
    "harness installed (linked)",
    "MCP servers: installed chrome-devtools; context7 already present",
    "",
  ]);
  // Only the set-up itself is skipped; the MCP servers are still looked after in this run.
  expect((await install()).stdout).toMatch(
    /^skipped: already installed for this version\nPass --force to run it anyway\.\nMCP servers: /,
  );
  writeFileSync(join(sandbox.home, "code"), "3");
  expect(await install("--force")).toMatchObject({
    code: 1,
    stdout: expect.stringMatching(
      /^Installing .+\nharness setup FAILED: setup\.sh ended with exit code 3: linked\n/,
    ),
  });
  // Two lines stand for the first run and the forced one, which counts although it failed. The
  // skipped run added none.
  expect(readFileSync(join(sandbox.home, "runs"), "utf8")).toBe("run\nrun\n");
});

it("the app's own harness adds rules, and never changes the user's", async () => {
  const rules = join(sandbox.claudeConfigDir, "rules");
  const page = join(rules, "kelvaro-team.md");
  // Without `--force`, the repeated runs could be skipped before they look at the rules.
  const install = () => runProgram(sandbox, ["harness", "install", "--force"]);
  expect((await install()).stdout).toContain(
    `harness installed (rules in ${rules}: 1 added, 0 already there)`,
  );
  expect(readFileSync(page, "utf8")).toContain("# Working rules of the team");
  expect((await install()).stdout).toContain("0 added, 1 already there");
  // Writing to an existing path would follow a symbolic link and change its target. Removing the
  // page first leaves a plain file with the user's text in any case.
  rmSync(page);
  writeFileSync(page, "Mine.");
  expect((await install()).stdout).toContain("0 added, 1 already there");
  expect(readFileSync(page, "utf8")).toBe("Mine.");
});

it("docs-prewarm requests the documentation for the projects' keywords", async () => {
  const cloud = await openTeamCloud();
  cloud.handle("POST /api/docs/resolve", () => ({ json: { candidates: [] } }));
  const env = { VOXBURY_API_TOKEN: cloud.token };
  // Every step must succeed silently, so a failure while preparing the projects shows up at its
  // own command and not in the final counts.
  const run = async (...words: string[]) => {
    const result = await runProgram(sandbox, words, { env });
    expect(result).toMatchObject({ code: 0, stderr: "" });
    return result.stdout;
  };
  for (const name of ["shop", "blog"]) {
    mkdirSync(join(sandbox.home, name));
    await run("add", join(sandbox.home, name));
    const file = join(sandbox.dataDir, "projects", name, "meta.json");
    const meta = JSON.parse(readFileSync(file, "utf8"));
    writeFileSync(file, JSON.stringify({ ...meta, context7Keywords: ["zod", "react"] }));
  }
  await run("config", "set", "cloud", JSON.stringify({ enabled: true, workersUrl: cloud.url }));
  expect(await run("docs-prewarm")).toBe("docs-prewarm: 4 keyword(s) across 2 project(s) requested.\n");
  const one = await run("docs-prewarm", "--slug", "blog");
  expect(one).toBe("docs-prewarm: 2 keyword(s) across 1 project(s) requested.\n");
  // The first run asks for 2 keywords in each of 2 projects, and the second for the 2 of "blog",
  // which makes 4 + 2 = 6. Neither equal keywords in two projects nor an earlier run saves a
  // request.
  expect(cloud.requestsTo("POST /api/docs/resolve")).toHaveLength(6);
});

it.each([
  [["docs-prewarm"], 0, "Cloud is not configured. Enable it in Settings → Connections → Voxbury.\n", ""],
  [
    ["brand", "import", "acme", "--yaml=brand.yml", "-x"],
    1,
    "",
    "Brand import moved to Quellan: php artisan brand:import <organization> --yaml=<file>\n",
  ],
])("%j explains what to do instead", async (words, code, stdout, stderr) => {
  // `toEqual` compares the whole result, so nothing may appear on the other stream. Missing cloud
  // settings are no failure and are explained on stdout, while the command that has moved fails
  // with code 1.
  expect(await runProgram(sandbox, words)).toEqual({ code, signal: null, stdout, stderr });
});
