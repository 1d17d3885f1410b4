import {
  type ConflictCopy,
  deleteConflictCopies,
  findConflictCopies,
  isConflictCopyPath,
} from "../../../agents/memory/conflict-copies.js";
import { log } from "../../../lib/log.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { ServerContext } from "../../context.js";
import { worktreeFolders } from "./worktree-folders.js";

type Context = Pick<ServerContext, "registry">;

const DAY_MS = 86_400_000;
const MAX_SAMPLE = 20;

interface Age {
  minAgeDays: number;
}

/** Counts the old conflict copies. The memory sync creates one if both sides have changed a file. */
export async function scanBrainConflicts(ctx: Context, { minAgeDays }: Age) {
  const copies = await allConflictCopies(ctx);
  const old = selectReclaimable(copies, Date.now(), minAgeDays);
  return {
    totalFound: copies.length,
    reclaimable: old.length,
    bytes: old.reduce((sum, { bytes }) => sum + bytes, 0),
    sample: old.slice(0, MAX_SAMPLE).map(({ label, relPath }) => `${label}: ${relPath}`),
  };
}

export async function reclaimBrainConflicts(ctx: Context, { minAgeDays }: Age) {
  const old = selectReclaimable(await allConflictCopies(ctx), Date.now(), minAgeDays);
  const result = await deleteConflictCopies(old);
  const { deleted, bytes, failed } = result;
  log("brain-conflicts", `reclaimed ${deleted} file(s), ${bytes} bytes, ${failed.length} failed`);
  return result;
}

/** Returns the copies that may be deleted, because they are so old that nobody will need them any more. */
export function selectReclaimable(
  copies: readonly ConflictCopy[],
  now: number,
  minAgeDays: number,
): ConflictCopy[] {
  if (!(minAgeDays > 0)) return [];
  const newest = now - minAgeDays * DAY_MS;
  return copies.filter(({ relPath, mtimeMs }) => isConflictCopyPath(relPath) && mtimeMs < newest);
}

async function allConflictCopies({ registry }: Context): Promise<ConflictCopy[]> {
  const projects = (await registry.list()).filter(({ repoPath }) => repoPath !== "");
  const folders = [
    ...projects.map(({ name, repoPath }) => ({ label: name, path: repoPath })),
    ...(await worktreeFolders()).map(({ name, path }) => ({ label: `worktree ${name}`, path })),
  ];
  const copies = await mapInParallel(folders, FILES_AT_ONCE, ({ path, label }) =>
    findConflictCopies(path, label),
  );
  return copies.flat();
}
