/*
 * Checks what the command task --start does with a new card, and that remove ends a project's
 * agents. With a running server, the command hands the agent over and exits; without one, it stays
 * until the agent exits. The tests steer the agent through its prompt: "until: go" keeps it
 * working until releaseAgent sends "go", and "exit: 0" sets its exit code. They then compare the
 * command's output, the card's column, the session's record and the agent's process.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { tmuxHasSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { agentEvent, git, isAlive, releaseAgent, runProgram, startProgram } from "../bench/index.js";
import { openSite, type Site, startsOf, waitForColumn } from "./session-server.js";

/** Long enough for the server's maintenance to run twice. */
const MAINTENANCE_MS = 11_000;

/**
 * The "--" ends the options, so a prompt that itself begins with dashes still arrives as a prompt.
 */
const task = (prompt: string) => ["task", "--start", "site", "--", prompt];
const onlyCard = async ({ board }: Site) => (await board.getCards())[0];

describe("task --start with a running server", () => {
  it("lets the server run the agent", async () => {
    const site = await openSite();
    await site.serve();
    const { code, stdout } = await runProgram(site.sandbox, task("until: go"));
    const { id = "" } = (await onlyCard(site)) ?? {};
    const { pid } = (await site.record(id)) ?? {};
    expect(code).toBe(0);
    expect(stdout).toBe(
      `Created card ${id}: "until: go"\nStarting session...\nSession ${id} started (PID: ${pid})\n`,
    );
    expect(isAlive(pid ?? 0)).toBe(true);
    await agentEvent(site.sandbox.agentDir, "turn");
    // The command has exited by now. Maintenance must not take the agent for dead because the
    // process that asked for it is gone.
    await sleep(MAINTENANCE_MS);
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    expect(await site.record(id)).toMatchObject({ state: "running" });
    releaseAgent(site.sandbox.agentDir, "go");
    await waitForColumn(site, id, "review");
  });

  // Each row gives a name, a step that makes the repository run a program, and the text that must
  // show that program to the user. Both a git alias that starts with "!" and the command of an MCP
  // server would run make.
  it.each([
    ["git", ({ repo }: Site) => git(repo, "config", "alias.go", "!make"), /alias\.go.*\n {6}!make/],
    [
      "Cursor",
      async ({ sandbox, repo }: Site) => {
        await runProgram(sandbox, ["config", "set", "defaultAgent", "cursor"]);
        mkdirSync(join(repo, ".cursor"));
        writeFileSync(join(repo, ".cursor/mcp.json"), '{"mcpServers":{"a":{"command":"make"}}}');
      },
      /mcpServers\.a.*\n.*"make"/,
    ],
  ])("starts nothing, and reports what %s would run", async (_, prepare, program) => {
    const site = await openSite();
    await prepare(site);
    await site.serve();
    const { code, stdout, stderr } = await runProgram(site.sandbox, task("Go"));
    const { id, columnId } = (await onlyCard(site)) ?? {};
    // The card is created before the check, so a refusal leaves it in the backlog instead of
    // losing the prompt.
    expect({ code, columnId }).toEqual({ code: 1, columnId: "backlog" });
    expect(stdout).toMatch(/repo's settings run programs:\n/);
    expect(stdout).toMatch(program);
    expect(stdout).toMatch(/\nAllow the folder in the app first\.\n$/);
    expect(stderr).toBe(`Not started. Card ${id} stays in Backlog.\n`);
  });
});

describe("task --start without a server", () => {
  // The two prompts lie on either side of the length that still goes through tmux. The first has
  // 28 + 11,900 = 11,928 characters and runs in tmux; the second has 18 + 16,000 = 16,018 and runs
  // without it.
  it.each([
    ["in tmux, with a prompt like an option", `--version\nuntil: go\nexit: 0\n${"x".repeat(11_900)}`, true],
    ["with a prompt that is too long for tmux", `until: go\nexit: 0\n${"x".repeat(16_000)}`, false],
  ])("runs an agent until it exits, %s", async (_, prompt, isInTmux) => {
    const site = await openSite();
    await runProgram(site.sandbox, ["config", "set", "defaultAgent", "cursor"]);
    // The command is not awaited here, because it ends after its agent does, and the agent is
    // waiting for "go".
    const running = startProgram(site.sandbox, task(prompt));
    await running.waitForOutput(/started \(PID: \d+\)/);
    const { id = "" } = (await onlyCard(site)) ?? {};
    await agentEvent(site.sandbox.agentDir, "turn");
    expect(startsOf(site.sandbox)).toMatchObject([{ cwd: site.repo }]);
    // A space is put before a prompt that begins with a dash, so "--version" reaches the agent as
    // " --version" and isn't read as an option. Other prompts arrive unchanged.
    expect(startsOf(site.sandbox)[0]?.args).toEqual([prompt.startsWith("-") ? ` ${prompt}` : prompt]);
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress", agent: "claude" });
    expect(await site.record(id)).toMatchObject({ state: "running", workspacePath: site.repo });
    expect(await tmuxHasSession(tmuxSocket(id))).toBe(isInTmux);

    releaseAgent(site.sandbox.agentDir, "go");
    expect(await running.ended).toMatchObject({ code: 0, stderr: "" });
    expect(await site.record(id)).toMatchObject({ state: "review", exitCode: 0 });
    expect(await site.card(id)).toMatchObject({ columnId: "review" });
  });

  it("hands the agent over to a server that starts meanwhile", async () => {
    const site = await openSite();
    const running = startProgram(site.sandbox, task("until: go\nreply: Read."));
    await running.waitForOutput("started");
    const { id = "" } = (await onlyCard(site)) ?? {};
    const { api } = await site.serve();
    // The server did not start this agent itself. Two rounds of maintenance give it the chance to
    // wrongly move the card or drop the session.
    await sleep(MAINTENANCE_MS);
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    expect((await api.session.list.query({ slug: "site" }))[id]).toMatchObject({ alive: true });
    // The command is killed before the agent may go on. The agent then ends its turn with its
    // process alive, which shows that it doesn't depend on the command.
    await running.kill();
    releaseAgent(site.sandbox.agentDir, "go");
    const { pid } = await agentEvent(site.sandbox.agentDir, "turn-end");
    expect(isAlive(pid)).toBe(true);
  });

  it("refuses a project that has no folder", async () => {
    const site = await openSite();
    const { createServerContext } = await import("../../server/boot/create-server-context.js");
    const { loadConfig } = await import("../../server/store/config.js");
    // Registers a project with an empty path directly in the registry. It is then addressed as
    // "remote", from its name.
    await createServerContext(await loadConfig()).registry.add("", "Remote");
    const { code, stderr } = await runProgram(site.sandbox, ["task", "remote", "Go on", "-s"]);
    expect(code).toBe(1);
    expect(stderr).toMatch(
      /^This project has no working folder\. .*\nNot started\. Card \w+ stays in Backlog\.\n$/,
    );
    expect(startsOf(site.sandbox)).toEqual([]);
  });

  it("fails if the agent program isn't installed", async () => {
    const site = await openSite();
    // With this PATH the agent's program can't be found. The card has been created by then, so it
    // has to stay in the backlog.
    const { code, stderr } = await runProgram(site.sandbox, task("Go on"), { env: { PATH: "/nowhere" } });
    const { id, columnId } = (await onlyCard(site)) ?? {};
    expect({ code, columnId }).toEqual({ code: 1, columnId: "backlog" });
    expect(stderr).toBe(
      `Claude Code is not installed on this machine. See: plenara doctor\nNot started. Card ${id} stays in Backlog.\n`,
    );
  });
});

describe("remove", () => {
  it.each([true, false])("ends the project's agents (server: %s)", async (hasServer) => {
    const site = await openSite();
    const id = await site.addCard({ prompt: "until: go" });
    const { api, crash } = await site.serve();
    await api.session.start.mutate({ slug: "site", cardId: id });
    const { pid } = await agentEvent(site.sandbox.agentDir, "turn");
    // Without the server, the remove command has to find and end the agent by itself.
    if (!hasServer) await crash();
    expect(await runProgram(site.sandbox, ["remove", "site"])).toMatchObject({
      ...{ code: 0, stdout: 'Removed project "site"\n', stderr: "" },
    });
    expect(isAlive(pid)).toBe(false);
    // The second call finds no project, so the first has really taken it out of the registry.
    expect(await runProgram(site.sandbox, ["remove", "site"])).toMatchObject({
      ...{ code: 1, stdout: "", stderr: 'Project "site" not found\n' },
    });
  });
});
