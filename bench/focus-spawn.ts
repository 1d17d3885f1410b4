import { FocusSessionStore } from "../server/focus/store/focus-session-store.js";
import { mutate } from "../server/lib/loopback-rpc.js";
import { startServer } from "../test/bench/server.js";
import type { Site } from "../test/flows/session-server.js";
import { type AgentLogEntry, agentEvent } from "../test/stand-ins/claude/control.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { fillRepo, run, withSite } from "./site.js";

const FILES = 50_000;

/** Returns the milliseconds from calling `start` until its agent runs. */
async function untilAgent({ sandbox }: Site, start: () => Promise<unknown>): Promise<number> {
  const began = Date.now();
  const isIt = ({ at, terminal }: AgentLogEntry) => terminal === true && Date.parse(at) >= began;
  const [agent] = await Promise.all([
    agentEvent(sandbox.agentDir, "start", isIt, { timeoutMs: 120_000 }),
    start(),
  ]);
  return Date.parse(agent.at) - began;
}

function spawnInRecordedFolder(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, FILES);
    const server = await startServer(sandbox);
    const { id: sessionId } = await new FocusSessionStore().createFrom("", { workingProjectDir: repo });
    const call = (name: string, more = {}) =>
      mutate<unknown>(server.url, `focus.${name}`, { sessionId, ...more });
    const spawn = () => call("spawn", { mode: "fresh" });
    // Don't measure the first start, because it takes a snapshot of the whole folder.
    await spawn();
    await call("kill");
    let count = 0;
    const measured = await compareTimes(
      5,
      () =>
        untilAgent(site, async () => {
          await run("git", ["add", "--all"], { cwd: repo });
          await run("tmux", ["-L", `by-hand-${count++}`, "new-session", "-d", "-c", repo, "claude"]);
        }),
      async () => {
        const time = await untilAgent(site, spawn);
        await call("kill");
        return time;
      },
    );
    // Let the server stop `git gc`, which packs the snapshots. It would keep running if the server were killed.
    await server.stop();
    return measured;
  });
}

export const focusSpawnRow: Row = {
  path: `focus.spawn in a recorded folder, ${FILES} files`,
  tool: "git add -A, tmux new-session",
  unit: "ms",
  aim: { more: 500 },
  measure: spawnInRecordedFolder,
};
