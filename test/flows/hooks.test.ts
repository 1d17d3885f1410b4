/*
 * Runs the command line hooks that an agent calls while it works on a card, and checks what they
 * store and what they print. Before each test a new sandbox gets one project with one running
 * card, made through the server's own stores. A test then starts the program with an event and a
 * JSON payload, and reads the stored session and board files again to see the effect. The last
 * group puts a fake team cloud behind the hooks and checks the requests that reach it.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { deliverPrompt } from "../../server/agents/session/prompt-delivery.js";
import { TerminalManager } from "../../server/agents/terminal/terminal-manager.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import {
  agentEvent,
  agentLog,
  openSandbox,
  openTeamCloud,
  type ProgramOptions,
  runProgram,
  type Sandbox,
  startProgram,
} from "../bench/index.js";

/**
 * Set anew before each test. The helpers below read these when they are called, so they must not
 * be called while the tests are still being declared.
 */
let sandbox: Sandbox;
let workspace: string;
let card: string;

beforeEach(async () => {
  // Comes first, because the calls below receive no data folder and depend on the sandbox that is
  // applied here.
  sandbox = openSandbox({ apply: true });
  workspace = join(sandbox.worktreeDir, "card");
  mkdirSync(workspace);
  const context = createServerContext(await loadConfig());
  await context.registry.add(join(sandbox.home, "site"), "Site");
  const board = await context.getBoardManager("site");
  const input = { title: "Login", prompt: "", isolation: "worktree", baseRef: "main" } as const;
  card = (await board.createCard({ ...input, columnId: "in-progress", autoReview: true })).id;
  const sessions = await context.getSessionManager("site");
  await sessions.create(card, workspace);
  // A running session on a card in progress is the starting point: a Stop event moves both to
  // review.
  await sessions.setState(card, "running");
});

/**
 * A name may climb out of the project's folder: "../../config.json" leads from projects/site back
 * to config.json in the data folder.
 */
const projectFile = (name: string) => join(sandbox.dataDir, "projects/site", name);
/**
 * Reads the file on each call, because the hooks change it from outside. The sessions are keyed by
 * card id.
 */
const session = () => JSON.parse(readFileSync(projectFile("sessions.json"), "utf8"))[card];
/**
 * The board holds a single card, so the first one is the card under test.
 */
const column = () => JSON.parse(readFileSync(projectFile("board.json"), "utf8")).cards[0].columnId;

/** Runs a hook like an agent in the card's worktree. */
function hook(words: string[], payload: object, options: ProgramOptions = {}) {
  // The order of the spreads matters. Options can replace the folder and the input, while the
  // variables are merged last, so a test can add one without losing CLAUDE_PROJECT_DIR, or
  // override that too.
  return runProgram(sandbox, words, {
    cwd: workspace,
    input: JSON.stringify(payload),
    ...options,
    env: { CLAUDE_PROJECT_DIR: workspace, ...options.env },
  });
}

/**
 * The task id is the last pair of words, so a test can drop it with slice(0, -2).
 */
const ingest = (event: string, taskId = card, source = "site") => [
  ...["hooks", "ingest", "--event", event],
  ...["--source", source, "--task-id", taskId],
];
const silent = { code: 0, stdout: "", stderr: "" };

describe("hooks ingest", () => {
  it("updates a card during its agent's turn, and prints nothing for the agent", async () => {
    const install = (folder: string) =>
      runProgram(sandbox, ["hooks", "install", folder, "--source", "site", "--task-id", card]);
    // Misspelled on purpose: the command must refuse a folder that doesn't exist, and must not
    // create it.
    const typo = join(sandbox.home, "wrokspace");
    expect(await install(typo)).toMatchObject({ code: 1, stderr: `There is no folder ${typo}.\n` });
    expect(existsSync(typo)).toBe(false);
    const installed = await install(workspace);
    expect(installed.stdout).toBe(`Hooks installed in ${workspace}/.claude/settings.local.json\n`);
    const terminals = new TerminalManager();
    // Registered before the agent starts, so that a failing test leaves no process behind.
    onTestFinished(() => terminals.killAll());
    await terminals.spawn(card, "claude", [], { cwd: workspace });
    const seen = new Set<string>();
    await deliverPrompt(terminals, card, "run: echo hi\nsubagent: 10 Looks\nwrite: a.txt b");
    // Each new activity replaces the last one, so every poll collects the current text. Adding to
    // a set returns the set, which is truthy, and so the state decides when the wait ends.
    await vi.waitUntil(
      () => seen.add(session().latestActivity?.text) && session().state === "review",
      30_000,
    );
    expect(column()).toBe("review");
    expect([...seen]).toContain("Bash: echo hi");

    // The session can be in review before the Stop hook has ended and is logged. Without this wait
    // the list below could lack it.
    await agentEvent(sandbox.agentDir, "hook", ({ name }) => name === "Stop");
    const hooks = agentLog(sandbox.agentDir).filter(({ event }) => event === "hook");
    // Sets ignore order and repetition, so a hook that ran for several tools counts once.
    expect(new Set(hooks.map(({ name }) => name))).toEqual(
      new Set(["UserPromptSubmit", "PreToolUse", "PostToolUse", "SubagentStop", "Stop"]),
    );
    for (const run of hooks) expect(run).toMatchObject({ exitCode: 0, stdout: "", stderr: "" });
  });

  it("keeps a card in progress while its agent has work in the background", async () => {
    const background_tasks = [{ type: "subagent", status: "running", description: "Looks" }];
    // The turn is over, but one task still runs, so the card and its session stay where they are.
    expect(await hook(ingest("Stop"), { background_tasks })).toMatchObject(silent);
    expect([column(), session().state, session().backgroundWork.count]).toEqual([
      "in-progress",
      "running",
      1,
    ]);
    // With an empty list the same event finishes the turn, and the record of background work
    // disappears.
    expect(await hook(ingest("Stop"), { background_tasks: [] })).toMatchObject(silent);
    expect([column(), session().state, session().backgroundWork]).toEqual(["review", "review", undefined]);
  });

  it("doesn't wait for an input that never ends, and doesn't read one that it doesn't need", async () => {
    // Only the first variant is complete. The second lacks the task id and the third has an
    // unusable one, and both must still end without a word.
    for (const words of [
      ingest("PreToolUse"),
      ingest("PreToolUse").slice(0, -2),
      ingest("PreToolUse", "../x"),
    ]) {
      const running = startProgram(sandbox, words, { cwd: workspace, input: '{"tool_name":"Read"}' });
      expect(await running.ended).toMatchObject(silent);
    }
    // Comes from the first variant. The payload names a tool but gives no details, so nothing
    // follows the colon.
    expect(session().latestActivity).toMatchObject({ text: "Read: ", toolName: "Read" });
  });

  it.each([
    ["sessions.json", "Stop"],
    ["sessions.json", "PreToolUse"],
    ["board.json", "Stop"],
    ["../../config.json", "Stop"],
  ])("changes nothing while %s is damaged, for the event %s", async (name, event) => {
    // A lone brace is no valid JSON, so parsing the file fails.
    writeFileSync(projectFile(name), "{");
    // A readable sessions.json still records that the agent's turn is over, so leave it out.
    const files = ["sessions.json", "board.json", "../../config.json"]
      .filter((file) => file !== "sessions.json" || file === name)
      .map(projectFile);
    const read = () => files.map((file) => readFileSync(file, "utf8"));
    const before = read();
    // The exit code stays 0, so a damaged file doesn't fail the agent's hook. The error output is
    // left unchecked here.
    expect(await hook(ingest(event), { tool_name: "Read" })).toMatchObject({ code: 0, stdout: "" });
    expect(read()).toEqual(before);
    // A damaged sessions.json can't be parsed, so the session is read only in the other cases.
    if (name !== "sessions.json") expect(session()).toMatchObject({ state: "running" });
  });

  it("ignores the hooks of another agent in the card's folder", async () => {
    const before = session();
    const env = { PLENARA_AGENT_WITHOUT_CARD: "1" };
    // Without the variable, a Stop event would move the card to review.
    expect(await hook(ingest("Stop"), {}, { env })).toMatchObject(silent);
    expect([session(), column()]).toEqual([before, "in-progress"]);
  });

  it("ignores other projects and folders", async () => {
    const before = session();
    expect(await hook(ingest("Stop", card, "gone"), {})).toMatchObject(silent);
    // The program still runs in the card's worktree. Only the variable points elsewhere, and that
    // must be enough to ignore the event.
    expect(await hook(ingest("Stop"), {}, { env: { CLAUDE_PROJECT_DIR: sandbox.home } })).toMatchObject(
      silent,
    );
    expect([session(), column()]).toEqual([before, "in-progress"]);
    // The unknown project "gone" must not get a folder of its own.
    expect(readdirSync(join(sandbox.dataDir, "projects"))).toEqual(["site"]);
  });

  it("loads only one file and no package for a tool call", () => {
    // Reads the built program, so a build must exist before this test runs.
    const entry = readFileSync(resolve(import.meta.dirname, "../../dist/cli.js"), "utf8");
    // The code for this event must not be loaded through a dynamic import, which would mean a
    // second file.
    expect(entry).not.toMatch(/import\("[^"]*ingest/);
    const loaded = [...entry.matchAll(/\brequire\("(.*?)"\)/g)].map(([, name]) => name);
    // Guards the next check, which would also pass if the pattern found nothing at all.
    expect(loaded.length).toBeGreaterThan(0);
    expect(loaded.filter((name) => !name?.startsWith("node:"))).toEqual([]);
  });
});

describe("hooks of a project in the team cloud", () => {
  it("print at most one line for the agent", async () => {
    const cloud = await openTeamCloud();
    const { registry } = createServerContext(await loadConfig());
    await registry.updateMeta("site", { cloudSynced: true });
    const settings = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
    // Keeps the rest of the config and replaces only the cloud part. The hooks read it when they
    // start, so it has to be written before them.
    writeFileSync(
      projectFile("../../config.json"),
      JSON.stringify({ ...(await loadConfig()), cloud: settings }),
    );
    const env = { VOXBURY_API_TOKEN: cloud.token };
    const scope = {
      ...{ id: "s", projectSlug: "site", status: "active", fileName: "", docR2Key: "", version: 1 },
      ...{ matchMode: "flag", savedBy: "", savedAt: "2024" },
      doc: {
        milestones: [],
        items: [],
        exclusions: [],
        dateNote: null,
        projectStart: null,
        projectEnd: null,
      },
    };
    const state = { scope, links: [], flags: [], unassignedLinks: [] };
    cloud.handle("GET /api/projects/site/sow", () => ({ json: state }));
    cloud.handle("POST /api/projects/site/sow/match", () => ({
      json: { verdict: "out", itemIds: [], exclusionId: null, reason: "No shop" },
    }));
    // Only the first line begins with "Remember:". The capture below must contain that line alone,
    // without the repeated text after it.
    const prompt = `Remember: the shop has its own login.\n${"Build it. ".repeat(5)}`;
    const payload = { hook_event_name: "UserPromptSubmit", prompt };

    const check = await hook(["hooks", "scope-check", "--slug", "site"], payload, { env });
    expect(check).toMatchObject({ code: 0, stderr: "" });
    // A dot doesn't match a line break, so the pattern accepts exactly one line of JSON, with the
    // reason from the fake's verdict in it.
    expect(check.stdout).toMatch(/^\{"hookSpecificOutput":.*\(No shop\).*\}\n$/);

    expect(await hook(["memory-capture", "--slug", "site"], payload, { env })).toMatchObject(silent);
    const captures = cloud.requestsTo("POST /api/projects/site/memory/capture").map(({ body }) => body);
    expect(captures).toEqual([{ text: "Remember: the shop has its own login." }]);

    // Hooks that were copied into another checkout report nothing.
    const elsewhere = { env: { ...env, CLAUDE_PROJECT_DIR: sandbox.home } };
    // Counts all requests so far, so that the last check notices any new one, whatever its route.
    const requests = cloud.requests.length;
    expect(await hook(["hooks", "scope-check", "--slug", "site"], payload, elsewhere)).toMatchObject(silent);
    expect(await hook(["memory-capture", "--slug", "site"], payload, elsewhere)).toMatchObject(silent);
    expect(cloud.requests).toHaveLength(requests);
  });
});
