/*
 * Measures the server's terminal against a plain one: the time of a key's echo, the time for a lot
 * of output, and the memory that this output costs the server. Both kinds of terminal offer the
 * same `write` and `shows`. The plain one is a local pseudo-terminal, the other a WebSocket to a
 * shell of the server. The output of both goes through a `watcher`, which ends the wait for a
 * text. Call `shows` before `write`, because output that arrives while nobody waits is dropped.
 */
import { once as event } from "node:events";
import { createWriteStream, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { spawn } from "@lydell/node-pty";
import { WebSocket } from "ws";
import { once } from "../server/lib/once.js";
import type { Sandbox } from "../test/bench/sandbox.js";
import { type RunningServer, startServer } from "../test/bench/server.js";
import type { Site } from "../test/flows/session-server.js";
import { agentEvent } from "../test/stand-ins/claude/control.js";
import { type Measured, quantile, type Row, timeOf } from "./measure.js";
import { apiOf, run, withSite } from "./site.js";

const BUSY_AGENTS = 10;
const KEYS = 200;
const FLOOD_MB = 50;

interface Terminal {
  write(text: string): void;
  /** Waits until the terminal prints the text again. */
  shows(text: string): Promise<void>;
}

/** Finds texts in the output of a terminal. */
function watcher() {
  // Holds one wait at a time. A second `shows` before the first has ended would replace it, and
  // the first promise would never settle.
  let wanted: { text: string; found(): void } | undefined;
  let tail = "";
  return {
    take(text: string): void {
      if (!wanted) return;
      const seen = tail + text;
      // Keeps just enough to find a text that is split over two chunks: "rea" and then "dy-2"
      // still count as "ready-2".
      tail = seen.slice(-wanted.text.length);
      if (!seen.includes(wanted.text)) return;
      const { found } = wanted;
      wanted = undefined;
      found();
    },
    shows(text: string): Promise<void> {
      // Otherwise the tail left by one "ready-2" could end the next wait for "ready-2" at the
      // first output.
      tail = "";
      return new Promise((found) => {
        wanted = { text, found };
      });
    },
  };
}

function openPty(sandbox: Sandbox, command: string, words: string[]): Terminal {
  const { env, home } = sandbox;
  const pty = spawn(command, words, { cols: 120, rows: 30, cwd: home, env });
  sandbox.onClose(() => pty.kill("SIGKILL"));
  const { take, shows } = watcher();
  pty.onData(take);
  return { write: (text) => pty.write(text), shows };
}

/** Opens the project's shell, as the page does. */
async function openShell({ sandbox }: Site, server: RunningServer): Promise<Terminal> {
  const { shellId: taskId } = await apiOf(server).session.spawnShell.mutate({ slug: "site" });
  const socket = new WebSocket(`${server.url.replace("http", "ws")}/ws/terminal`);
  sandbox.onClose(() => socket.terminate());
  const { take, shows } = watcher();
  socket.on("message", (message) => {
    const { type, data } = JSON.parse(message.toString());
    if (type === "data") take(data);
  });
  await event(socket, "open");
  // Sets the same size as `openPty` before asking for output, so that both terminals have equally
  // large screens to draw.
  socket.send(JSON.stringify({ type: "resize", taskId, cols: 120, rows: 30 }));
  socket.send(JSON.stringify({ type: "subscribe-live", taskId }));
  return { write: (data) => socket.send(JSON.stringify({ type: "input", taskId, data })), shows };
}

/**
 * Runs a command line and waits for its end. The shell computes the "2", so the echo of the typed line doesn't contain
 * "ready-2".
 */
async function enter(terminal: Terminal, line: string): Promise<void> {
  const answered = terminal.shows("ready-2");
  terminal.write(`${line}; echo ready-$((1+1))\r`);
  await answered;
}

function echoOfKeys(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox } = site;
    const server = await startServer(sandbox);
    const api = apiOf(server);
    // Starts the agents one by one and waits for a report with a process id after each start, so
    // that this work is over before the first key is timed.
    for (let at = 0; at < BUSY_AGENTS; at++) {
      const id = await site.addCard({ prompt: "print: 1000000 at 20 A line of an agent at work" });
      await api.session.start.mutate({ slug: "site", cardId: id });
      const isHere = ({ pid }: { pid: number }) => pid > 0;
      await agentEvent(sandbox.agentDir, "order", isHere, { timeoutMs: 60_000 });
    }
    const ours = await openShell(site, server);
    // `-L bare` gives this session a tmux server of its own. The session starts detached, and
    // `openPty` then attaches the client that is measured.
    await run("tmux", ["-L", "bare", "new-session", "-d", "-x", "120", "-y", "30", "bash"], {
      env: sandbox.env,
    });
    const bare = openPty(sandbox, "tmux", ["-L", "bare", "attach"]);
    const times = new Map<Terminal, number[]>();
    for (const terminal of [bare, ours]) {
      await enter(terminal, "clear");
      times.set(terminal, []);
    }
    for (let key = 0; key < KEYS; key++) {
      const letter = String.fromCharCode(97 + (key % 26));
      // The terminals take turns at each letter, so that a change in the machine's load affects
      // both alike.
      for (const [terminal, taken] of times) {
        const echoed = terminal.shows(letter);
        taken.push(
          await timeOf(() => {
            terminal.write(letter);
            return echoed;
          }),
        );
        // Ctrl-U clears the line before it is full.
        if (key % 50 === 49) terminal.write("\x15");
        // This pause lies outside the timed part.
        await sleep(15);
      }
    }
    return { bare: quantile(times.get(bare) ?? [], 0.95), ours: quantile(times.get(ours) ?? [], 0.95) };
  });
}

/**
 * Returns the resident memory of a process in MB: 204800 kB gives 200. Needs Linux's `/proc`, and
 * throws if the process has ended.
 */
const memoryOf = (pid: number) =>
  Number(/VmRSS:\s*(\d+) kB/.exec(readFileSync(`/proc/${pid}/status`, "utf8"))?.[1]) / 1024;

const flood = once(() =>
  withSite(async (site) => {
    const { sandbox } = site;
    const file = join(sandbox.home, "flood.txt");
    const line = `${"All work and no play. ".repeat(4)}\n`;
    const stream = createWriteStream(file);
    // A line has 89 characters, and `repeat` drops the fraction of 589087.6, so the file is 57
    // bytes short of 50 MB.
    stream.end(line.repeat((FLOOD_MB * 1024 * 1024) / line.length));
    await event(stream, "close");

    const server = await startServer(sandbox);
    const bare = openPty(sandbox, "bash", []);
    const ours = await openShell(site, server);
    for (const terminal of [bare, ours]) await enter(terminal, `cd ${sandbox.home}`);
    const before = memoryOf(server.pid);
    let most = before;
    // Samples the memory while the rounds run, so a peak shorter than 50 ms can be missed.
    const watch = setInterval(() => {
      most = Math.max(most, memoryOf(server.pid));
    }, 50);
    const [bareTimes, ourTimes]: [number[], number[]] = [[], []];
    for (let round = 0; round < 3; round++) {
      // The two terminals print one after the other, so neither slows the other down.
      bareTimes.push(await timeOf(() => enter(bare, "cat flood.txt")));
      ourTimes.push(await timeOf(() => enter(ours, "cat flood.txt")));
    }
    clearInterval(watch);
    return {
      time: { bare: quantile(bareTimes, 0.5), ours: quantile(ourTimes, 0.5) },
      memory: { bare: before, ours: most },
    };
  }),
);

export const terminalRows: Row[] = [
  {
    path: `a key's echo, 95 of 100, ${BUSY_AGENTS} busy agents`,
    tool: "a bare tmux client",
    unit: "ms",
    aim: { more: 10 },
    measure: echoOfKeys,
  },
  {
    path: `${FLOOD_MB} MB of output`,
    tool: "a bare pseudo-terminal",
    unit: "ms",
    aim: { times: 2 },
    // This row and the next take different parts of the result of `flood`, which times the output
    // and samples the memory together.
    measure: async () => (await flood()).time,
  },
  {
    path: `memory of the server, ${FLOOD_MB} MB of output`,
    tool: "the same server before",
    unit: "MB",
    aim: { more: 100 },
    measure: async () => (await flood()).memory,
  },
];
