/*
 * Times the start of a card against `git worktree add` and `tmux` by hand, and takes the server's
 * longest stops while it handles a card in a larger repository. Both sides of the first comparison
 * end at the same event, the start that the agent logs in its folder. The stops come from one
 * shared run, `largeRepo`, in which three cards go one after another through the trust query, the
 * start and the approval. The rows made by `longestStop` each pick one phase of its result.
 */
import { join } from "node:path";
import { once } from "../server/lib/once.js";
import type { Site } from "../test/flows/session-server.js";
import { type AgentLogEntry, agentEvent } from "../test/stand-ins/claude/control.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, middleOf, type Row } from "./measure.js";
import { mergeBackRow } from "./merge-back.js";
import { apiOf, fillRepo, run, withSite } from "./site.js";

const STARTED_FILES = 20_000;
const LARGE_REPO_FILES = 50_000;

/** Waits for the agent that starts in `folder`. Returns its start time in milliseconds. */
async function agentStart({ sandbox }: Site, folder: string): Promise<number> {
  // The folder tells the starts apart, because each round uses a new one. The strings are compared
  // exactly, so `folder` must be written as the agent reports it.
  const isIt = ({ cwd, terminal }: AgentLogEntry) => cwd === folder && terminal === true;
  const { at } = await agentEvent(sandbox.agentDir, "start", isIt, { timeoutMs: 120_000 });
  return Date.parse(at);
}

function startOfCard(): Promise<Measured> {
  return withSite(async (site) => {
    const { sandbox, repo } = site;
    await fillRepo(site, STARTED_FILES);
    const api = apiOf(await startWatchedServer(sandbox));
    let count = 0;
    return compareTimes(
      5,
      async () => {
        // A new name in each round, because git refuses to create a branch that exists. It also
        // names the tmux socket, so each agent started by hand gets a tmux server of its own.
        const name = `by-hand-${count++}`;
        // Not in the folder for cards' worktrees, because the server would remove it and slow down the next start.
        const folder = join(sandbox.home, name);
        const start = Date.now();
        await run("git", ["worktree", "add", "--quiet", "-b", name, folder], { cwd: repo });
        await run("tmux", ["-L", name, "new-session", "-d", "-c", folder, "claude"], { cwd: folder });
        return (await agentStart(site, folder)) - start;
      },
      async () => {
        // Adding the card is preparation, so it comes before the clock starts.
        const id = await site.addCard();
        const start = Date.now();
        // Waits for both, but counts only until the agent's start, even if the call returns later.
        const [time] = await Promise.all([
          agentStart(site, join(sandbox.worktreeDir, id)).then((at) => at - start),
          api.session.start.mutate({ slug: "site", cardId: id }),
        ]);
        return time;
      },
    );
  });
}

/** Measures a card from its start to its completion, in a repository as large as the largest that we expect. */
const largeRepo = once(() =>
  withSite(async (site) => {
    await fillRepo(site, LARGE_REPO_FILES);
    const server = await startWatchedServer(site.sandbox);
    const api = apiOf(server);
    const stops: Record<"scan" | "start" | "merge", Measured[]> = { scan: [], start: [], merge: [] };
    for (let round = 0; round < 3; round++) {
      // The agent changes a file and commits it, so the approval has something to merge.
      const id = await site.addCard({ prompt: "append: part-0/file-0.txt more\ncommit: More" });
      const startedAt = Date.now();
      await api.trust.status.query({ folder: site.repo });
      stops.scan.push(server.longestStops(startedAt));
      const begin = Date.now();
      await api.session.start.mutate({ slug: "site", cardId: id });
      // Skips the ends of turns from earlier rounds, whose times lie before `begin`.
      const isOver = ({ at }: AgentLogEntry) => Date.parse(at) >= begin;
      await agentEvent(site.sandbox.agentDir, "turn-end", isOver, { timeoutMs: 120_000 });
      stops.start.push(server.longestStops(begin));
      const merge = Date.now();
      await api.session.approve.mutate({ slug: "site", taskId: id });
      stops.merge.push(server.longestStops(merge));
    }
    return { scan: middleOf(stops.scan), start: middleOf(stops.start), merge: middleOf(stops.merge) };
  }),
);

const longestStop = (during: "scan" | "start" | "merge", words: string): Row => ({
  path: `longest stop: ${words}, ${LARGE_REPO_FILES} files`,
  tool: "a process without work",
  unit: "ms",
  aim: { more: 20 },
  // The first row to be measured pays for the whole run, and the others take their phase from the
  // same result.
  measure: async () => (await largeRepo())[during],
});

export const gitRows: Row[] = [
  {
    path: `starting a card, ${STARTED_FILES} files`,
    tool: "git worktree add, tmux new-session",
    unit: "ms",
    aim: { more: 500 },
    measure: startOfCard,
  },
  mergeBackRow,
  longestStop("scan", "what a folder would run"),
  longestStop("start", "starting a card"),
  longestStop("merge", "completing a card"),
];
