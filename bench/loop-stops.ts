import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Sandbox } from "../test/bench/sandbox.js";
import { type RunningServer, startServer } from "../test/bench/server.js";
import type { Measured } from "./measure.js";

export interface WatchedServer extends RunningServer {
  /** The longest stops of the event loop since a time: `bare` is that of an idle process, `ours` that of the server. */
  longestStops(since: number): Measured;
}

/** Starts the server, and an idle process to compare it with. Stops of the idle process are caused by the machine. */
export async function startWatchedServer(sandbox: Sandbox): Promise<WatchedServer> {
  const fileOf = (name: string) => join(sandbox.root, `${name}.stops`);
  const program = resolve(import.meta.dirname, "watched-program.mjs");
  const server = await startServer(sandbox, { program, env: { BENCH_STOPS_FILE: fileOf("server") } });
  const idle = spawn(process.execPath, [resolve(import.meta.dirname, "watch-loop.mjs")], {
    env: { ...sandbox.env, BENCH_STOPS_FILE: fileOf("idle") },
    stdio: "ignore",
  });
  sandbox.onClose(() => idle.kill("SIGKILL"));
  const longest = (name: string, since: number) => {
    if (!existsSync(fileOf(name))) return 0;
    const lines = readFileSync(fileOf(name), "utf8").split("\n").filter(Boolean);
    const stops = lines.map((line) => line.split(" ").map(Number));
    return Math.max(0, ...stops.map(([at = 0, stop = 0]) => (at >= since ? stop : 0)));
  };
  return {
    ...server,
    longestStops: (since) => ({ bare: longest("idle", since), ours: longest("server", since) }),
  };
}
