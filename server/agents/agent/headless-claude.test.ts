/*
 * Runs the headless agent calls against a steerable agent in a sandbox. A test first sets how that
 * agent will behave, then makes the call, and finally compares the result with the agent's log of
 * its arguments, folder and environment. Other tests cover the flags, the reading of JSON and
 * usage, the report to the team cloud, and the two callers that ask for a single printed answer.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  agentEvent,
  agentLog,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  steerAgent,
} from "../../../test/bench/index.js";
import { stopBoundRuns } from "../../lib/process/until-server-stops.js";
import { readTokensOfConfig } from "../../store/tokens/keychain.fixture.js";
import { resetClaudeBinCache } from "./agent-binary.js";
import { type AgentUsage, parseAgentUsage, setUsageCapturer, uploadUsageEvent } from "./agent-usage.js";
import { runClaudePrint } from "./claude-print.js";
import { enhanceClaudeMd } from "./enhance-claude-md.js";
import { extractJson, type HeadlessOptions, headlessArgs, runHeadlessClaude } from "./headless-claude.js";
import { NO_TOOLS_FLAGS } from "./restrict-agent.js";

let sandbox: Sandbox;
let usages: AgentUsage[];

beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
  usages = [];
  // Collects in the current test's array. Setting it before each test keeps usage from landing in
  // the array of an earlier one.
  setUsageCapturer((usage) => usages.push(usage));
});

/**
 * Finds the first start only. It is undefined as long as no agent was started, which the chip test
 * uses as proof of a refusal.
 */
const startOf = () => agentLog(sandbox.agentDir).find(({ event }) => event === "start");
const READING_ROOM = "reading-room";

describe("runHeadlessClaude", () => {
  it("asks an agent that has no tools, and records its usage", async () => {
    steerAgent(sandbox.agentDir, {
      printAnswers: [{ match: "which", system: "short", answer: 'It is {"a": 1}.' }],
    });
    // Set here so that its absence from the agent's environment below shows that it was removed,
    // and not merely unset on this machine.
    vi.stubEnv("CLAUDECODE", "1");
    const result = await runHeadlessClaude("Be short.", "Which?", 60_000);
    vi.unstubAllEnvs();

    expect(result).toMatchObject({ stderr: "", exitCode: 0, usage: { costUsd: 0.0123 } });
    expect(extractJson(result.stdout)).toEqual({ a: 1 });
    // The usage in the result must also have reached the capturer, exactly once.
    expect(usages).toEqual([result.usage]);
    const start = startOf();
    expect(start?.args).toEqual([
      ...["--print", "--output-format", "json", "--no-session-persistence"],
      ...[...NO_TOOLS_FLAGS, "--append-system-prompt", "Be short."],
    ]);
    expect(start?.cwd).toBe(join(sandbox.dataDir, READING_ROOM));
    expect(start?.env).not.toContain("CLAUDECODE");
    expect(start?.env).toContain("PLENARA_AGENT_WITHOUT_CARD");
  });

  it.each<[string, HeadlessOptions, string[]]>([
    ["nothing", {}, ["--tools", "", "--strict-mcp-config", "--disable-slash-commands"]],
    [
      "tools, also in part",
      { tools: ["Read(./**)", "Read(~/x)", "Grep"] },
      [
        ...["--tools", "Read,Grep", "--allowedTools", "Read(./**),Read(~/x),Grep"],
        ...["--strict-mcp-config", "--disable-slash-commands"],
      ],
    ],
    [
      "a tool of the user's own servers",
      { tools: ["mcp__mail__send"], usersServers: true },
      ["--tools", "", "--allowedTools", "mcp__mail__send", "--disable-slash-commands"],
    ],
    ["skills", { appSkills: true }, ["--tools", "Skill", "--allowedTools", "Skill", "--strict-mcp-config"]],
  ])("gives an agent that needs %s only that", async (_, options, flags) => {
    const print = ["--print", "--output-format", "json", "--no-session-persistence"];
    expect(await headlessArgs("", options)).toEqual([...print, ...flags]);
  });

  it("stops at its time limit", async () => {
    // The answer would take a minute, so only the limit of 700 ms can end this run. It printed
    // nothing by then, hence no usage.
    steerAgent(sandbox.agentDir, { printAnswers: [{ delayMs: 60_000 }] });
    const { exitCode, stderr, usage } = await runHeadlessClaude("", "Hello", 700);
    expect({ exitCode, stderr, usage }).toEqual({ exitCode: null, stderr: "\n[timeout]", usage: undefined });
  });

  it("reports that the agent can't be started", async () => {
    // A missing folder comes back as a result without an exit code. The call doesn't reject, so
    // callers have to look at the result.
    const result = await runHeadlessClaude("", "Hello", 60_000, {
      cwd: `${sandbox.root}/gone`,
      appSkills: true,
    });
    expect(result).toMatchObject({ exitCode: null, stderr: `${sandbox.root}/gone does not exist` });
  });

  it("returns the answer of an agent that ignores its input, without waiting for what it left running", async () => {
    // How long a process started by the agent outlives it. The last check compares against this.
    const childMs = 4_000;
    steerAgent(sandbox.agentDir, { leaveInputUnread: true, printAnswers: [{ answer: "Done.", childMs }] });
    // Four million characters are far more than a pipe holds, so the input can't be written in
    // full when nobody reads it. That must not fail or block the run.
    const { exitCode, stdout } = await runHeadlessClaude("", "x".repeat(4_000_000), 60_000);
    expect([exitCode, JSON.parse(stdout).result]).toEqual([0, "Done."]);
    const { at } = await agentEvent(sandbox.agentDir, "exit");
    // Less time has passed since the agent's exit than its child needs, so the call didn't wait
    // for the child to end.
    expect(Date.now() - Date.parse(at)).toBeLessThan(childMs);
  });

  it("starts chips only with their restrictions, and without the team's tokens", async () => {
    vi.stubEnv("VOXBURY_API_TOKEN", "secret");
    vi.stubEnv("MARROWBY_API_TOKEN", "secret");
    const refused = await runHeadlessClaude("", "Hello", 60_000, { chipRun: true });
    expect(refused.stderr).toContain("A chip run needs the chipPrintArgs flags, which include --restricted.");
    // The refusal must come before the start: an agent that was launched and then stopped would
    // have left an entry in the log.
    expect(startOf()).toBeUndefined();

    await runHeadlessClaude("", "Hello", 60_000, {
      chipRun: true,
      extraArgs: ["--restricted"],
      tools: ["Read"],
    });
    vi.unstubAllEnvs();
    // The option `tools` adds no flags here, because a chip's restrictions come from `extraArgs`
    // alone.
    expect(startOf()?.args).toEqual(["--print", "--output-format", "json", "--restricted"]);
    expect(startOf()?.env).not.toContain("VOXBURY_API_TOKEN");
    expect(startOf()?.env).not.toContain("MARROWBY_API_TOKEN");
  });

  it("kills the shells of an agent that exceeded its time limit", async () => {
    // The shell would run for five minutes. The limit of three seconds leaves the agent time to
    // start it first.
    steerAgent(sandbox.agentDir, { printAnswers: [{ orders: ["run: sleep 300"] }] });
    // The test bench fails a test that leaves processes running, so this also checks that `sleep` was killed.
    expect((await runHeadlessClaude("", "Hello", 3_000)).stderr).toContain("[timeout]");
  });

  it("stops when the server stops", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ delayMs: 60_000 }] });
    const run = runHeadlessClaude("", "Hello", 60_000);
    // Waits until the agent is at work, so that the stop meets a running process and not one that
    // is still starting.
    await agentEvent(sandbox.agentDir, "print");
    stopBoundRuns();
    expect(await run).toMatchObject({ exitCode: null, stderr: "\n[aborted]" });
  });
});

describe("extractJson", () => {
  // The object may sit inside prose, in the result or in plain output. Nested braces belong to it,
  // so the first row yields {"a": {"b": 2}}. A closing brace before an opening one gives null, and
  // so does a list, as only objects count.
  it.each([
    ['{"result": "Here: {\\"a\\": {\\"b\\": 2}} as asked"}', { a: { b: 2 } }],
    ['{"result": {"a": 1}}', { a: 1 }],
    ['{"result": ""}', null],
    ['words {"a": 1} words', { a: 1 }],
    ["} {", null],
    ["[1]", null],
  ])("reads %s", (text, expected) => {
    expect(extractJson(text)).toEqual(expected);
  });
});

describe("parseAgentUsage", () => {
  it("counts missing values as 0", () => {
    // Neither model has numbers that set it apart, so the first one named is reported.
    const text = JSON.stringify({ usage: { input_tokens: 3 }, modelUsage: { opus: {}, haiku: {} } });
    expect(parseAgentUsage(text)).toEqual({
      model: "opus",
      inputTokens: 3,
      outputTokens: 0,
      cacheReadTokens: 0,
      cacheCreationTokens: 0,
      costUsd: 0,
    });
    // Output without usage gives null, so it can't be mistaken for a run that cost nothing.
    for (const other of ["{}", "null", "no answer"]) expect(parseAgentUsage(other)).toBeNull();
  });
});

describe("uploadUsageEvent", () => {
  const usage = { inputTokens: 3, outputTokens: 1, cacheReadTokens: 0, cacheCreationTokens: 0, costUsd: 0.5 };

  it("reports the usage to the team cloud if that is set up", async () => {
    const cloud = await openTeamCloud();
    // The cloud isn't set up yet, so this call must send nothing. The check that "s-1" is the only
    // request proves it.
    await uploadUsageEvent(usage, "s-0");
    // The address ends in a slash on purpose: the request must still arrive at /usage/event.
    const section = { enabled: true, workersUrl: `${cloud.url}/`, apiToken: cloud.token, machineId: "m" };
    writeFileSync(
      join(sandbox.dataDir, "config.json"),
      JSON.stringify({ ...defaultConfig(), cloud: section }),
    );
    await readTokensOfConfig();
    await uploadUsageEvent(usage, "s-1");
    const [request, ...others] = cloud.requestsTo("POST /usage/event");
    expect(others).toEqual([]);
    expect(request?.body).toMatchObject({ ...usage, taskId: "coworker", sessionId: "s-1", machineId: "m" });
  });
});

describe("runClaudePrint", () => {
  it("returns what the agent printed", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "Hi." }] });
    // Without JSON the output is returned as printed, including its line break.
    expect(await runClaudePrint("Hello", { model: "haiku", jsonOutput: false })).toBe("Hi.\n");
    expect(startOf()).toMatchObject({
      args: ["--print", "--no-session-persistence", ...NO_TOOLS_FLAGS, "--model", "haiku"],
      cwd: join(sandbox.dataDir, READING_ROOM),
    });
  });

  // The error output is kept in full, all four lines of it. The cut to three lines applies only to
  // what was printed normally. A timeout gets a message of its own that names the limit.
  it.each([
    ["too slow", { delayMs: 60_000 }, "claude --print timed out after 700ms"],
    ["failing", { exitCode: 3, stderr: "a\nb\nc\nd" }, "a\nb\nc\nd"],
    ["failing without a word", { exitCode: 3, stdout: "" }, "claude exited with code 3"],
  ])("fails when the agent is %s", async (_, answer, message) => {
    steerAgent(sandbox.agentDir, { printAnswers: [answer] });
    // Only the slow agent gets the short limit, so that a busy machine can't turn the other cases
    // into timeouts. Passing an Error compares the whole message, where a string would also accept
    // a part of it.
    await expect(runClaudePrint("Hello", { timeoutMs: "delayMs" in answer ? 700 : 60_000 })).rejects.toThrow(
      new Error(message),
    );
  });
});

describe("enhanceClaudeMd", () => {
  it("returns the new text and its cost", async () => {
    // The answer is tied to the project line, so the name has to arrive in the prompt.
    steerAgent(sandbox.agentDir, { printAnswers: [{ match: "Project: Site", answer: " ## Stack\n" }] });
    const request = { rawContent: "stack", projectName: "Site" };
    expect(await enhanceClaudeMd(request)).toEqual({ enhancedContent: "## Stack", costUsd: 0.0123 });
  });

  // Neither output names a cost, so the result has no `costUsd`. An object as the result is turned
  // into compact JSON text.
  it.each([
    ["an answer that is no JSON", { stdout: " plain \n" }, { enhancedContent: "plain" }],
    ["an answer in parts", { stdout: '{"result": {"a": 1}}' }, { enhancedContent: '{"a":1}' }],
  ])("accepts %s", async (_, answer, expected) => {
    steerAgent(sandbox.agentDir, { printAnswers: [answer] });
    expect(await enhanceClaudeMd({ rawContent: "" })).toEqual(expected);
  });

  // Claude's own words replace the general message, even when it gives none and "unknown error"
  // stands in. Only the last case, a failure without such a reply, gets the prefix from
  // enhanceClaudeMd.
  it.each([
    [{ stdout: '{"is_error": true, "result": "Overloaded"}' }, "Claude returned an error: Overloaded"],
    [{ stdout: '{"is_error": true}' }, "Claude returned an error: unknown error"],
    [{ exitCode: 1, stdout: "no" }, "Failed to invoke claude for CLAUDE.md enhancement: no"],
  ])("fails for %j", async (answer, message) => {
    steerAgent(sandbox.agentDir, { printAnswers: [answer] });
    await expect(enhanceClaudeMd({ rawContent: "" })).rejects.toThrow(new Error(message));
  });
});
