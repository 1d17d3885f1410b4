import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { Worker } from "node:worker_threads";
import type { AppConfig } from "../../../common/records/config.js";
import { resolveClaudeBinary } from "../../agents/agent/agent-binary.js";
import { targetExists } from "../../lib/file-there.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import {
  getBundledSkillsDir,
  getBundledStudioDir,
  getBundledStudioVersion,
  getDefaultWorktreeDir,
  getStudioDataDir,
  type StudioVersion,
} from "../../store/paths.js";
import { repairDesignRepo } from "../repo/design-repo.js";
import { dnaRepoDir } from "../repo/repo-designs.js";

const START_LIMIT_MS = 30_000;
const REPAIR_LIMIT_MS = 10_000;
const CLOSE_LIMIT_MS = 2_000;

/** A folder with designs that the studio may open. */
export interface DesignsRoot {
  dir: string;
  kind: "dna" | "worktrees" | "folder";
}

export interface EmbeddedStudio {
  port: number;
  url: string;
  /** The folder of the build that the studio was started from. */
  dir: string;
  version: StudioVersion | null;
  roots: DesignsRoot[];
}

export interface StudioOverrides {
  dir?: string;
  findAgent?: () => Promise<string | null>;
  startLimitMs?: number;
}

/**
 * Runs the studio in its own thread, because it computes for seconds and would block the terminals. Uncaught errors end
 * only that thread. This text must be plain JavaScript, because nothing compiles it.
 */
const SCRIPT = `
const { parentPort, workerData } = require("node:worker_threads");
async function run() {
  const { startStudio } = await import(workerData.entry);
  const studio = await startStudio(workerData.options);
  parentPort.once("message", async () => {
    await studio.close();
    process.exit();
  });
  parentPort.postMessage({ port: studio.port, url: studio.url });
}
run();`;

/** One start of the studio, and its result. */
interface Run {
  thread: Worker | null;
  studio: EmbeddedStudio | null;
  /** Null if the studio didn't start. */
  started: Promise<EmbeddedStudio | null>;
}

let current: Run | null = null;

export function embeddedStudio(): EmbeddedStudio | null {
  return current?.studio ?? null;
}

/** Returns the running studio; null if there is none. Waits for one that is just starting. */
export async function waitForEmbeddedStudio(): Promise<EmbeddedStudio | null> {
  await current?.started;
  return embeddedStudio();
}

export const studioEntryModule = (dir: string) => join(dir, "studio", "embed.mjs");

export function hasStudioBuild(dir = getBundledStudioDir()): Promise<boolean> {
  return targetExists(studioEntryModule(dir));
}

/** Starts the studio that comes with the program. Null if there is none, or if it doesn't start. Never throws. */
export function startEmbeddedStudio(
  config: AppConfig,
  overrides: StudioOverrides = {},
): Promise<EmbeddedStudio | null> {
  if (current) return current.started;
  const run: Run = { thread: null, studio: null, started: Promise.resolve(null) };
  current = run;
  run.started = begin(run, config, overrides).catch((error: unknown) => {
    logWarning("studio", `the embedded studio did not start: ${errorMessage(error)}`);
    return null;
  });
  void run.started.then((studio) => {
    if (!studio) forget(run);
  });
  return run.started;
}

function forget(run: Run): void {
  if (current === run) current = null;
}

async function begin(
  run: Run,
  config: AppConfig,
  { dir = getBundledStudioDir(), findAgent = resolveClaudeBinary, startLimitMs }: StudioOverrides,
): Promise<EmbeddedStudio | null> {
  if (!(await hasStudioBuild(dir))) return null;
  // Repair the clone first, because the studio writes into it and a killed server may have left it unfinished. If
  // another process holds the clone for longer than this limit, that process has already repaired it.
  await Promise.race([repairDesignRepo(), wait(REPAIR_LIMIT_MS, { unref: true })]);
  const claudeBin = await findAgent();
  // The server has stopped in the meantime, so don't start the studio.
  if (current !== run) return null;
  const roots = designsRoots(config);
  const options = {
    port: 0,
    dataDir: getStudioDataDir(),
    designsRoots: roots,
    dnaDir: dnaRepoDir(),
    engineDir: join(getBundledSkillsDir(), "dna"),
    editorDir: join(dir, "editor", "build"),
    ...(claudeBin && { claudeBin }),
    fal: false,
  };
  const entry = pathToFileURL(studioEntryModule(dir)).href;
  const thread = new Worker(SCRIPT, { eval: true, workerData: { entry, options }, execArgv: [] });
  run.thread = thread;
  const { port, url } = await untilStarted(thread, startLimitMs);
  run.studio = { port, url, dir, version: getBundledStudioVersion(dir), roots };
  thread.on("error", (error) => {
    const what = current === run ? "the embedded studio ended" : "embedded studio close failed";
    logWarning("studio", `${what}: ${errorMessage(error)}`);
  });
  thread.once("exit", () => forget(run));
  log("studio", `embedded studio on ${url} from ${dir}`);
  return run.studio;
}

function designsRoots({ studioDesignsDir }: AppConfig): DesignsRoot[] {
  const own = studioDesignsDir?.trim();
  return [
    { dir: dnaRepoDir(), kind: "dna" },
    { dir: getDefaultWorktreeDir(), kind: "worktrees" },
    ...(own ? [{ dir: own, kind: "folder" } as const] : []),
  ];
}

async function untilStarted(
  thread: Worker,
  limitMs = START_LIMIT_MS,
): Promise<{ port: number; url: string }> {
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise((resolve, reject) => {
      thread.once("message", resolve);
      thread.once("error", reject);
      thread.once("exit", () => reject(new Error("it ended at once")));
      timer = setTimeout(() => reject(new Error(`it took over ${limitMs / 1000} s`)), limitMs);
    });
  } catch (error) {
    thread.on("error", () => undefined);
    await thread.terminate();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

export async function stopEmbeddedStudio(): Promise<void> {
  const run = current;
  current = null;
  if (!run?.thread) return;
  const { thread, studio } = run;
  if (studio) {
    const ended = new Promise((resolve) => thread.once("exit", resolve));
    thread.postMessage("close");
    await Promise.race([ended, wait(CLOSE_LIMIT_MS, { unref: true })]);
  }
  await thread.terminate();
}
