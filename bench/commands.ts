/*
 * Measures how long the program takes as a whole process, beside a Node process that does nothing.
 * Hooks and plain commands are timed from spawn to exit. The server does not exit by itself, so
 * its row polls the health address and takes its own time. Each row prepares a site before
 * compareTimes starts the processes.
 */
import { spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { programFile } from "../server/lib/program.js";
import { SessionManager } from "../server/store/sessions/session-manager.js";
import { runProgram, startProgram } from "../test/bench/program.js";
import { freePort, type Sandbox } from "../test/bench/sandbox.js";
import { compareTimes, type Row } from "./measure.js";
import { addProjects, withSite } from "./site.js";

const PROJECTS = 50;

function runNode(sandbox: Sandbox, words: readonly string[], input = ""): Promise<void> {
  return new Promise((done, fail) => {
    // The output is discarded, so no unread pipe can fill up and hold the child back.
    const child = spawn(process.execPath, words, {
      cwd: sandbox.home,
      env: sandbox.env,
      stdio: ["pipe", "ignore", "ignore"],
    });
    // A child may exit before it has read its input, and the write then fails. Without a listener
    // that error would end this process.
    child.stdin.on("error", () => {});
    // Closes the input even when it is empty, so a child that reads to the end does not wait for
    // more.
    child.stdin.end(input);
    child.once("error", fail);
    // A child ended by a signal has the code null and counts as failed, too.
    child.once("exit", (code) =>
      code === 0 ? done() : fail(new Error(`${words.join(" ")} exited ${code}`)),
    );
  });
}

/**
 * A refused connection and an answer that is not ok both mean "not yet". There is no time limit,
 * so a server that never becomes healthy keeps this waiting.
 */
async function untilAnswered(url: string): Promise<void> {
  for (;;) {
    const isThere = await fetch(url).then(
      ({ ok }) => ok,
      () => false,
    );
    if (isThere) return;
    // Short, because the pause adds to the measured start: up to about 5 ms.
    await sleep(5);
  }
}

const emptyNode = (sandbox: Sandbox) => runNode(sandbox, ["-e", "0"]);

const command = (name: string): Row => ({
  path: `plenara ${name}, ${PROJECTS} projects`,
  tool: "node -e 0",
  unit: "ms",
  aim: { more: 100 },
  measure: () =>
    withSite(async (site) => {
      await addProjects(site, PROJECTS);
      return compareTimes(
        11,
        () => emptyNode(site.sandbox),
        () => runNode(site.sandbox, [programFile(), name]),
      );
    }),
});

export const commandRows: Row[] = [
  {
    path: "one hook of an agent",
    tool: "node -e 0",
    unit: "ms",
    aim: { times: 2 },
    measure: () =>
      withSite(async (site) => {
        const card = await site.addCard();
        const sessions = new SessionManager("site");
        await sessions.create(card, site.sandbox.home);
        // The hook runs in a process of its own and shares no memory with this one, so the session
        // must be stored and running before the first run.
        await sessions.setState(card, "running");
        const words = ["hooks", "ingest", "--event", "PreToolUse", "--source", "site", "--task-id", card];
        const payload = JSON.stringify({ tool_name: "Read", tool_input: { file_path: "/a.txt" } });
        return compareTimes(
          21,
          () => emptyNode(site.sandbox),
          () => runNode(site.sandbox, [programFile(), ...words], payload),
        );
      }),
  },
  command("list"),
  command("status"),
  {
    path: `server start, ${PROJECTS} projects`,
    tool: "node -e 0",
    unit: "ms",
    aim: { more: 250 },
    measure: () =>
      withSite(async (site) => {
        await addProjects(site, PROJECTS);
        // Fixing the port in the settings tells untilAnswered where to ask.
        const port = await freePort();
        await runProgram(site.sandbox, ["config", "set", "port", String(port)]);
        return compareTimes(
          5,
          () => emptyNode(site.sandbox),
          async () => {
            const start = performance.now();
            const server = startProgram(site.sandbox, ["--no-open"]);
            await untilAnswered(`http://127.0.0.1:${port}/api/health`);
            // Taken before the stop, which is not part of the start. The stop is still awaited, as
            // the next run needs the same port.
            const time = performance.now() - start;
            await server.stop();
            return time;
          },
        );
      }),
  },
];
