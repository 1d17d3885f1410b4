/*
 * Runs the program as a separate process to test how it starts, and what becomes of working agents
 * when it stops. The first group compares exit codes, output and the files on disk. The second
 * starts two servers, one after the other, on the same sandbox and reads cards and sessions from
 * the stores in between. The agents run in tmux and not in the server, so they can outlive it, and
 * their log shows how often they were started and prompted.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { killTmuxServer, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import {
  agentEvent,
  agentLog,
  apiOf,
  freePort,
  isAlive,
  openSandbox,
  releaseAgent,
  runProgram,
  type Sandbox,
  startProgram,
  startServer,
  toolCalls,
} from "../bench/index.js";
import { openSite, promptsOf, type Site, startsOf, waitForColumn } from "./session-server.js";

/**
 * Vitest gives up polling after one second by default, which is too short for starting servers and
 * agents.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/**
 * Waits for the program to end and returns its exit code, so it suits starts that are expected to
 * fail.
 */
const start = (sandbox: Sandbox) => runProgram(sandbox, ["--no-open"]);

/** Returns all files of the data directory. A failed start must not change them. */
const filesOf = (sandbox: Sandbox) =>
  Object.fromEntries(
    readdirSync(sandbox.dataDir, { recursive: true, withFileTypes: true }).map((entry) => {
      const path = join(entry.parentPath, entry.name);
      // Folders are listed with `null`, so even an empty folder that a failed start left behind
      // would show up in the comparison.
      return [path, entry.isFile() ? readFileSync(path, "utf8") : null];
    }),
  );

const setPort = (sandbox: Sandbox, port: number) =>
  runProgram(sandbox, ["config", "set", "port", String(port)]);

describe("a start", () => {
  it("prints the server's address, and a second start names the running server", async () => {
    const sandbox = openSandbox();
    const server = await startServer(sandbox);
    await server.waitForOutput(`plenara running at ${server.url}\n`);
    expect(await start(sandbox)).toMatchObject({
      code: 1,
      stdout: "",
      stderr:
        `plenara is already running (pid ${server.pid}, port ${server.port}) — ` +
        `open ${server.url} or stop it first\n`,
    });
    expect(await server.stop()).toMatchObject({
      code: 0,
      stdout: expect.stringContaining("Shutting down..."),
    });
    // After an orderly stop, no file that names the server as owner may remain in the data
    // directory.
    expect(Object.keys(filesOf(sandbox)).filter((path) => path.includes("owner"))).toEqual([]);
  });

  it("opens the page in the user's browser", async () => {
    const sandbox = openSandbox();
    const port = await freePort();
    // Fixes the port beforehand, so that the address the browser should get is known here.
    await setPort(sandbox, port);
    const server = startProgram(sandbox, []);
    await eventually(() => toolCalls(sandbox, "xdg-open").map(({ args }) => args)).toEqual([
      [`http://127.0.0.1:${port}`],
    ]);
    await server.stop();
  });

  it("fails if another program uses its port, and leaves no files behind", async () => {
    const sandbox = openSandbox();
    const port = await freePort();
    const foreign = createServer().listen(port, "127.0.0.1");
    sandbox.onClose(() => foreign.close());
    await setPort(sandbox, port);
    // The snapshot comes after setPort, because setting the port changes the configuration itself.
    const before = filesOf(sandbox);
    const { code, stderr } = await start(sandbox);
    // Splitting at the line breaks shows that the error is a single line with a break at its end:
    // the message, then an empty rest.
    expect([code, stderr.split("\n")]).toEqual([
      1,
      [expect.stringMatching(`^port ${port} is already in use`), ""],
    ]);
    expect(filesOf(sandbox)).toEqual(before);
    // Looks outside the data directory too, since a failed start must not leave this folder in the
    // user's home either.
    expect(readdirSync(sandbox.home)).not.toContain(".cursor");
  });

  it("never changes a damaged configuration", async () => {
    const sandbox = openSandbox();
    const path = join(sandbox.dataDir, "config.json");
    // The closing brace is missing, so this can't be parsed as JSON.
    writeFileSync(path, '{"port": 7890,');
    expect(await start(sandbox)).toMatchObject({
      code: 1,
      stdout: "",
      stderr: `${path} exists but could not be read; refusing to overwrite it.\n`,
    });
    expect(filesOf(sandbox)).toEqual({ [path]: '{"port": 7890,' });
  });
});

/** Starts the server of the built program, and returns it with its procedures. */
async function serve(site: Site) {
  const server = await startServer(site.sandbox);
  const api = apiOf(server);
  return { server, api };
}

/** Leaves out runs without a terminal, in which the server only asks the agent program something. */
const agentsOf = (site: Site) => startsOf(site.sandbox).filter(({ terminal }) => terminal);

/** Long enough for the maintenance to run twice. */
const MAINTENANCE_MS = 11_000;

describe("when the server stops while an agent works", () => {
  it("keeps the agent running, and the next server finds it", async () => {
    const site = await openSite();
    // The agent works until the test releases "go" and replies only then, so it is certain to be
    // busy while the servers change.
    const id = await site.addCard({ prompt: "until: go\nreply: Fixed." });
    const first = await serve(site);
    await first.api.session.start.mutate({ slug: "site", cardId: id });
    const { pid } = await agentEvent(site.sandbox.agentDir, "turn");
    expect(await first.server.stop()).toMatchObject({ code: 0 });
    // The stop leaves the session "running" and only notes when it was interrupted. The next
    // server removes that note once it has found the agent.
    expect(await site.record(id)).toMatchObject({ state: "running", interruptedAt: expect.any(String) });
    expect(isAlive(Number(pid))).toBe(true);

    const { api, server } = await serve(site);
    await server.waitForOutput(`/${id} (running)`);
    await eventually(async () => (await site.record(id))?.interruptedAt).toBeUndefined();
    // Gives the maintenance the chance to treat the session as lost. The card must stay in
    // progress all the same.
    await new Promise((resolve) => setTimeout(resolve, MAINTENANCE_MS));
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    expect((await api.session.list.query({ slug: "site" }))[id]).toMatchObject({
      state: "running",
      alive: true,
    });
    releaseAgent(site.sandbox.agentDir, "go");
    await waitForColumn(site, id, "review");
    // One start and one prompt in total: the second server neither replaced the agent nor repeated
    // its prompt.
    expect(agentsOf(site)).toHaveLength(1);
    expect(promptsOf(site.sandbox)).toHaveLength(1);
  });

  it("continues the conversation of an agent that was lost meanwhile, unless its card is done", async () => {
    const site = await openSite();
    const cards = [await site.addCard({ prompt: "until: go" }), await site.addCard({ prompt: "until: go" })];
    const [lost = "", done = ""] = cards;
    const first = await serve(site);
    for (const cardId of cards) await first.api.session.start.mutate({ slug: "site", cardId });
    // The prompt of each card must have been delivered, or the next server would still owe it.
    for (const cardId of cards) {
      await eventually(async () => (await site.record(cardId))?.pendingPrompt).toBeUndefined();
    }
    // An agent stores its conversation after its hooks, so before that there is nothing to continue.
    const atWork = () => agentLog(site.sandbox.agentDir).filter(({ event }) => event === "order");
    await eventually(atWork).toHaveLength(cards.length);
    await first.server.stop();
    // Each card has its own tmux server, and ending it ends the agent. No server is running at
    // this moment to notice.
    for (const cardId of cards) await killTmuxServer(tmuxSocket(cardId));
    // Opens the stores directly, since there is no server to ask, and finishes one of the two
    // cards.
    const { getBoardManager } = createServerContext(await loadConfig());
    await (await getBoardManager("site")).moveCard(done, "done");
    const conversation = (await site.record(lost))?.claudeSessionId;

    const { server, api } = await serve(site);
    await server.waitForOutput(`/${lost}\n`);
    // Two starts come from the first server and the third is the resumed agent, which is why index
    // 2 is examined below. The finished card must not add a fourth.
    await eventually(() => agentsOf(site)).toHaveLength(3);
    expect(agentsOf(site)[2]?.args).toEqual(expect.arrayContaining(["--resume", conversation]));
    expect(await site.record(lost)).not.toHaveProperty("interruptedAt");
    const { [done]: left } = await api.session.list.query({ slug: "site" });
    expect(left).toMatchObject({ alive: false });
    expect(left?.state).not.toBe("running");
  });
});
