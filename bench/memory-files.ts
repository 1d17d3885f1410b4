/*
 * Measures the memory sync against a team cloud that runs on this machine: with nothing to do,
 * with everything to upload, in a new worktree, and with a large bug log. `withSyncedSite`
 * prepares the project and the cloud, and hands out a `sync` that can be pointed at any folder.
 * The sync runs in this process, which is why the last measurement can watch its own event loop
 * for stops.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { syncWorkspace } from "../server/cloud/brain/brain-sync.js";
import { wait } from "../server/lib/wait.js";
import { mapInParallel } from "../server/store/trust/map-in-parallel.js";
import { openTeamCloud, type TeamCloud } from "../test/bench/team-cloud.js";
import { compareTimes, type Measured, median, type Row, timeOf } from "./measure.js";
import { fillRepo, run, withSite } from "./site.js";

const FILES = 50_000;
const DOCUMENTS = 300;
const BUGS = 5_000;
const RUNS = 7;
/** The latency to a nearby data centre. */
const DISTANCE_MS = 10;

interface SyncedSite {
  repo: string;
  cloud: TeamCloud;
  /**
   * Takes the folder as an argument, so that worktrees and fresh folders sync as the same project.
   */
  sync(folder: string): Promise<unknown>;
}

/** Runs `work` with a project whose memory is in a team cloud that answers without delay. */
function withSyncedSite<T>(files: number, work: (site: SyncedSite) => Promise<T>): Promise<T> {
  return withSite(async (site) => {
    if (files > 0) await fillRepo(site, files);
    const cloud = await openTeamCloud();
    const access = { workersUrl: cloud.url, apiToken: cloud.token };
    const about = { slug: "site", cloud: access, syncExtra: [], phase: "heartbeat" } as const;
    return work({ repo: site.repo, cloud, sync: (folder) => syncWorkspace({ ...about, folder }) });
  });
}

/**
 * The repeated line has 31 characters, which makes about 9.3 kB for a document and 2.8 MB for all
 * 300.
 */
const documentOf = (at: number) => `# Plan ${at}\n\n${"First the cart, then the till.\n".repeat(300)}`;

function writeDocuments(folder: string): void {
  const plans = join(folder, "docs/superpowers/plans");
  mkdirSync(plans, { recursive: true });
  for (let at = 0; at < DOCUMENTS; at++) writeFileSync(join(plans, `plan-${at}.md`), documentOf(at));
}

/**
 * Resolves once the whole answer is read, so a timed request includes its body. The authorization
 * replaces any headers in `init`.
 */
const request = ({ url, token }: TeamCloud, path: string, init: RequestInit = {}) =>
  fetch(`${url}/api/brain/${path}`, { ...init, headers: { authorization: `Bearer ${token}` } }).then(
    (answer) => answer.text(),
  );

function nothingNew(): Promise<Measured> {
  return withSyncedSite(FILES, async ({ repo, cloud, sync }) => {
    writeDocuments(repo);
    await sync(repo);
    // The first sync doesn't cache files that have just been written. Let a second one read them again before
    // measuring.
    await wait(1_000);
    await sync(repo);
    return compareTimes(
      RUNS,
      () => request(cloud, "site/_index"),
      () => sync(repo),
    );
  });
}

function firstSync(): Promise<Measured> {
  return withSyncedSite(0, async ({ repo, cloud, sync }) => {
    const texts = Array.from({ length: DOCUMENTS }, (_, at) => documentOf(at));
    // Delays the uploads, because without distance the number uploaded at once would hardly
    // matter. 300 documents, 8 at a time, need 38 turns, so the bare side takes at least 380 ms.
    cloud.handle("PUT /api/brain/**", async () => {
      await wait(DISTANCE_MS);
      return undefined;
    });
    let round = 0;
    return compareTimes(
      RUNS,
      () =>
        mapInParallel(texts, 8, (body, at) =>
          request(cloud, `bare-${round}/${at}.md`, { method: "PUT", body }),
        ),
      async () => {
        // The bare run comes first and reads the number before it is raised, so the runs go
        // `bare-0`, `first-1`, `bare-1`, `first-2`. No run meets the paths of an earlier one.
        round += 1;
        const folder = join(repo, "..", `first-${round}`);
        writeDocuments(folder);
        // Empties what the cloud holds of the project. Otherwise the second run would find the
        // documents of the first already there.
        cloud.brain.files("site").clear();
        // Returning the time itself keeps the writing of 300 files out of the result, since
        // `compareTimes` prefers a returned number.
        return timeOf(() => sync(folder));
      },
    );
  });
}

function newWorktree(): Promise<Measured> {
  return withSyncedSite(1_000, async ({ repo, sync }) => {
    writeDocuments(repo);
    await run("git", ["add", "--all"], { cwd: repo });
    // A new worktree contains what is committed, so without this commit the documents would be
    // absent from it.
    await run("git", ["commit", "--quiet", "--message=Plans"], { cwd: repo });
    // Brings the documents to the cloud first. The timed syncs then meet known content in a folder
    // they haven't seen.
    await sync(repo);
    const times = [];
    for (let at = 0; at < RUNS; at++) {
      const folder = join(repo, "..", `card-${at}`);
      await run("git", ["worktree", "add", "--quiet", folder], { cwd: repo });
      times.push(await timeOf(() => sync(folder)));
    }
    return { ours: median(times) };
  });
}

function stopForBugLog(): Promise<Measured> {
  return withSyncedSite(0, async ({ repo, sync }) => {
    const rowOf = (at: number) => ({
      id: `bug-${at}`,
      error_message: `TypeError: cannot read ${at} of undefined`,
      root_cause: "The list was empty. ".repeat(5),
      fix: "Look whether it is. ".repeat(5) + at,
      occurrences: 1,
    });
    const stops = [];
    for (let round = 0; round < RUNS; round++) {
      // Moves the log on by one row per round: round 0 has bugs 0 to 4,999, round 1 has bugs 1 to
      // 5,000. So the file differs each time, and no round can pass as unchanged.
      const bugs = Array.from({ length: BUGS }, (_, at) => rowOf(at + round));
      mkdirSync(join(repo, ".claude"), { recursive: true });
      writeFileSync(join(repo, ".claude/buglog.json"), JSON.stringify({ version: 1, bugs }, null, 2));
      const delays = monitorEventLoopDelay({ resolution: 1 });
      delays.enable();
      await sync(repo);
      delays.disable();
      // The histogram counts in nanoseconds: 52,000,000 becomes 52 ms.
      stops.push(delays.max / 1e6);
    }
    return { ours: median(stops) };
  });
}

export const memoryFileRows: Row[] = [
  {
    path: `a memory sync that finds nothing new, ${FILES} files`,
    tool: "one fetch of the index",
    unit: "ms",
    aim: { more: 100 },
    measure: nothingNew,
  },
  {
    path: `the first memory sync, ${DOCUMENTS} documents`,
    tool: "the same uploads, 8 at a time",
    unit: "ms",
    aim: { times: 1.5 },
    measure: firstSync,
  },
  {
    path: `the memory sync of a new worktree, ${DOCUMENTS} documents`,
    tool: "",
    unit: "ms",
    aim: { atMost: 300 },
    measure: newWorktree,
  },
  {
    path: `longest stop: syncing a bug log of ${BUGS} rows`,
    tool: "",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopForBugLog,
  },
];
