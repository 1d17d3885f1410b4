import { FocusSessionStore } from "../server/focus/store/focus-session-store.js";
import { wait } from "../server/lib/wait.js";
import { type AgentLogEntry, agentEvent } from "../test/stand-ins/claude/control.js";
import { startWatchedServer, type WatchedServer } from "./loop-stops.js";
import { type Measured, middleOf, type Row } from "./measure.js";
import { apiOf, fillRepo, withSite } from "./site.js";

const FILES = 50_000;
const PATIENCE = { timeoutMs: 120_000 };

/** Measures the longest stops while a window opens a new session, and its agent starts and changes one file. */
async function stopOfTurn(server: WatchedServer, agentDir: string, folder: string): Promise<Measured> {
  const { focus } = apiOf(server);
  const { id: sessionId } = await new FocusSessionStore().createFrom("", { workingProjectDir: folder });
  const begin = Date.now();
  const isOurs = ({ at }: AgentLogEntry) => Date.parse(at) >= begin;
  const input = encodeURIComponent(JSON.stringify({ sessionId }));
  const events = await fetch(`${server.url}/trpc/focus.events?input=${input}`);
  await focus.spawn.mutate({ sessionId, mode: "fresh" });
  await agentEvent(agentDir, "ready", isOurs, PATIENCE);
  // The agent waits two seconds, so that the server notices that it is working.
  await focus.sendCommand.mutate({ sessionId, text: "append: part-0/file-0.txt more\nwait: 2000" });
  for (;;) {
    const [turn] = await focus.turns.list.query({ sessionId });
    if (turn?.endedAt) break;
    await wait(50);
  }
  const stops = server.longestStops(begin);
  await events.body?.cancel();
  await focus.discard.mutate({ sessionId });
  return stops;
}

export const focusTurnRow: Row = {
  path: `longest stop: a Focus turn, ${FILES} files`,
  tool: "a process without work",
  unit: "ms",
  aim: { atMost: 50 },
  measure: () =>
    withSite(async (site) => {
      await fillRepo(site, FILES);
      const server = await startWatchedServer(site.sandbox);
      const rounds: Measured[] = [];
      // Take the median of several rounds, because in the first one the server also loads its procedures.
      for (let round = 0; round < 3; round++) {
        rounds.push(await stopOfTurn(server, site.sandbox.agentDir, site.repo));
      }
      await server.stop();
      return middleOf(rounds);
    }),
};
