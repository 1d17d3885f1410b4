import { lstat, mkdir, readdir, rm, utimes } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "../../lib/file-error.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { getDeployScratchDir } from "../../store/paths.js";
import { isWorkingHere } from "./work-here.js";

const PREFIX = "deploy-";
const STALE_MS = 7 * 86_400_000;

/** Returns the folder in which a run's steps keep files. It may be deleted between two steps. */
export function scratchDirFor(runId: string, root = getDeployScratchDir()): string {
  if (!isFolderName(runId)) throw new RpcError("BAD_REQUEST", "The run id is not valid.");
  return join(root, `${PREFIX}${runId}`);
}

const isFolderName = (runId: string) => /^[a-z\d-]+$/i.test(runId);

export async function openScratchDir(dir: string, root = getDeployScratchDir()): Promise<void> {
  await ensureScratchRoot(root);
  await mkdir(dir, { recursive: true });
  const now = new Date();
  await utimes(dir, now, now);
}

/** Creates the folder for all runs. Throws if another user may have prepared it, because files from here go live. */
export async function ensureScratchRoot(root: string): Promise<void> {
  const readStats = () =>
    lstat(root).catch((error: unknown) => {
      if (isMissing(error)) return null;
      throw error;
    });
  if (!(await readStats())) await mkdir(root, { recursive: true, mode: 0o700 });
  const stats = await readStats();
  const refuse = (fault: string) =>
    new Error(`The deploy scratch folder ${root} ${fault}. Remove it and run the step again.`);
  if (!stats?.isDirectory()) throw refuse("is not a folder");
  if (process.getuid && stats.uid !== process.getuid()) throw refuse("belongs to another user");
}

/**
 * Removes a run's files after the run has ended, unless a step still uses them. `removeStaleScratch` later removes what
 * is left.
 */
export async function removeScratchDir(runId: string, root?: string): Promise<void> {
  if (!isFolderName(runId) || isWorkingHere(runId)) return;
  try {
    await rm(scratchDirFor(runId, root), { recursive: true, force: true });
  } catch (error) {
    logFailure("deploy", "the files of a run could not be removed", error);
  }
}

/** Removes old files of runs, for example of those that ended on another machine. */
export async function removeStaleScratch(now = Date.now(), root = getDeployScratchDir()): Promise<void> {
  const names = await readdir(root).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  for (const name of names.filter((each) => each.startsWith(PREFIX))) {
    const path = join(root, name);
    const { mtimeMs } = await lstat(path);
    if (now - mtimeMs > STALE_MS && !isWorkingHere(name.slice(PREFIX.length)))
      await rm(path, { recursive: true, force: true });
  }
}
