/*
 * Provides the processes for a stress test of the shared design repository. The worker's source is
 * a string that is bundled into one program, which is then started and killed repeatedly until a
 * deadline. Each worker prints one JSON line per finished job, and these lines are appended to a
 * log that outlives the kills. Reading the log back tells the test which work was reported as
 * done, and so must not be missing.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { createWriteStream, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { build, stop } from "esbuild";

/** Publishes, edits and records in an endless loop, and logs what has succeeded. */
const WORKER = `
  import { mkdir, writeFile } from "node:fs/promises";
  import { dirname, join } from "node:path";
  import { commitStudioChanges, withDesignRepo } from "./server/sites/repo/design-repo.js";
  import { recordDesignRevision } from "./server/sites/repo/record-revision.js";
  import { setDnaRepoSettings } from "./server/sites/repo/repo-name.js";
  import { getDesignRepoDir } from "./server/store/paths.js";

  const [name, from] = process.argv.slice(2);
  const times = { lock: { staleMs: 1_500, patienceMs: 60_000 }, deadLockMs: 1_500 };
  setDnaRepoSettings({ dnaRepo: "acme/designs" });
  const put = async (path, text) => {
    const file = join(getDesignRepoDir(), path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, text);
  };
  const jobs = {
    async publish(n) {
      const folder = "clients/" + name + "/design-" + (n % 3);
      await withDesignRepo(async (repo) => {
        for (const file of ["index", "about", "more"]) await put(folder + "/" + file + ".html", String(n));
        await repo.commit([folder], "publish " + n);
      }, times);
      return ["index", "about", "more"].map((file) => folder + "/" + file + ".html");
    },
    async edit(n) {
      const pages = [0, 1].map((page) => "pages/" + name + "-" + page + ".html");
      for (const page of pages) await put(page, String(n));
      await Promise.all(pages.map((page) => commitStudioChanges([page], "edit " + n, times)));
      return pages;
    },
    async record(n) {
      const revision = { clientSlug: name, designSlug: "d", feedbackId: "f" + n, feedbackBody: "b", designTitle: "t", version: n };
      return (await recordDesignRevision(revision, times)) ? ["f" + n] : [];
    },
  };
  for (let n = Number(from); ; n++) {
    const job = ["publish", "edit", "record"][Math.floor(Math.random() * 3)];
    try {
      console.log(JSON.stringify({ n, job, done: await jobs[job](n) }));
    } catch (error) {
      console.log(JSON.stringify({ n, job, error: error.message }));
    }
  }
`;

/**
 * One line of a worker's log. A job that succeeded has `done`, with the paths it wrote or the ids
 * it recorded; a job that failed has `error` instead.
 */
export interface WorkDone {
  n: number;
  job: "publish" | "edit" | "record";
  done?: string[];
  error?: string;
}

export async function buildWorker(folder: string): Promise<string> {
  const program = join(folder, "storm.mjs");
  // The worker imports from "./server/...", which esbuild resolves against this folder, so the
  // tests must run from the project's root.
  const stdin = { contents: WORKER, resolveDir: process.cwd(), loader: "ts" } as const;
  // An ES module has no `require`, but bundled CommonJS code may call it, so the banner defines
  // one.
  const banner = { js: 'import { createRequire } from "node:module"; const require = createRequire("/");' };
  await build({
    stdin,
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
    logLevel: "error",
    banner,
  });
  // Ends the service process that esbuild keeps running after a build.
  await stop();
  return program;
}

/** Runs a worker. Kills it now and then, sometimes together with its git processes, and starts it again. */
export async function runWorker(
  program: string,
  name: string,
  log: string,
  { until, random }: { until: number; random(): number },
): Promise<void> {
  for (let life = 0; Date.now() < until; life += 1) {
    // Each life starts counting at a higher number: the first at 1, the second at 1001, the third
    // at 2001. A restarted worker therefore writes larger numbers than before, as long as a life
    // has fewer than 1000 jobs, and the test can compare versions by size.
    const worker = spawn(process.execPath, [program, name, String(life * 1_000 + 1)], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    worker.stdout.pipe(createWriteStream(log, { flags: "a" }));
    // Listen before the wait below. If the worker ended by itself during that time, a later
    // listener would miss the event and `await end` would never finish.
    const end = new Promise((resolve) => worker.once("close", resolve));
    // A life lasts between 0.5 and 6.5 seconds, but is cut off at the deadline.
    await sleep(Math.min(until - Date.now(), 500 + random() * 6_000));
    // Read the children before the kill, because they are no longer listed under the worker once
    // it is dead. In about half of the cases they are left running, as if only the app had
    // crashed.
    const children = random() < 0.5 ? childrenOf(worker) : [];
    worker.kill("SIGKILL");
    for (const pid of children) {
      try {
        process.kill(pid, "SIGKILL");
      } catch {
        // The process has already ended.
      }
    }
    await end;
  }
}

/**
 * Returns the direct children only, and none on systems without this Linux file. "812 815 "
 * becomes [812, 815]. Without the filter, the empty text after the last space would become 0, and
 * killing process 0 signals the caller's own process group.
 */
function childrenOf({ pid }: ChildProcess): number[] {
  const list = `/proc/${pid}/task/${pid}/children`;
  return existsSync(list) ? readFileSync(list, "utf8").split(" ").filter(Boolean).map(Number) : [];
}

export function readWork(log: string): WorkDone[] {
  const lines = readFileSync(log, "utf8").split("\n").filter(Boolean);
  return lines.flatMap((line): WorkDone[] => {
    try {
      return [JSON.parse(line)];
    } catch {
      // A kill may cut a line short. Such a job counts neither as done nor as failed.
      return [];
    }
  });
}
