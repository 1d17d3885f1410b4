import { chmod, mkdir, readdir, rename, rm, rmdir, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { LeftBehind } from "../../../common/completion/results.js";
import { entryExists } from "../../lib/file-there.js";
import { inBackground } from "../../lib/in-background.js";
import { logFailure } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { runProcess } from "../../lib/process/run-process.js";
import { readJsonFile, updateJsonFile } from "../../store/json-file.js";
import { getRemovedWorktreesDir, getRemovedWorktreesPath } from "../../store/paths.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { withCard } from "../session/card-queue.js";
import { moveAcrossFilesystems } from "./copy-files.js";
import { freeName } from "./keep-files.js";
import { isOfTools } from "./made-by-tools.js";
import { areWorktreesAway } from "./worktrees-folder.js";

/** How long a removed worktree keeps all but its caches: somebody may miss a release that was built there. */
const WAIT_MS = 3 * 24 * 60 * 60_000;
/** What all of them together may take up meanwhile, if as much is still free. Beyond it the oldest go early. */
const MAX_WAITING_KB = 5 * 1024 * 1024;

interface RemovedWorktree {
  cardId: string;
  /** Where the folder was. Absent once `kept` says what stays of it. */
  from?: string;
  /** What nobody else has, by its paths there. It stays for good. */
  kept?: readonly string[];
  /** When the rest is deleted. Absent afterwards. */
  goesAt?: number;
}

/** By where they are now. */
type RemovedWorktrees = Readonly<Record<string, RemovedWorktree>>;

/**
 * Moves a folder to the removed worktrees and gives its new place. That is a single rename: a kill can't leave it half done, it
 * is as fast with a hundred thousand files, and it works with files of other accounts. `part` is the repository's name, for one
 * of several.
 */
export async function putAway(folder: string, cardId: string, part = ""): Promise<string> {
  const top = getRemovedWorktreesDir();
  const place = join(top, await freeName(top, join(assertPlainName(cardId, "card id"), part)));
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  await note(place, { cardId, from: folder });
  await moveAcrossFilesystems(folder, place);
  return place;
}

/**
 * Moves folders back whose removal a kill has cut off before anybody knew what stays of them. There git and the card's agent find
 * them again, and the next removal starts over. Never throws.
 */
export async function undoCutOffRemovals(): Promise<void> {
  for (const [place, { cardId, from }] of Object.entries(await readRemoved())) {
    if (from === undefined) continue;
    // In the card's turn, since a completion may just be putting the folder away.
    await withCard(cardId, () => moveBack(place)).catch((error: unknown) =>
      logFailure("worktree", `${place} could not be moved back to ${from}`, error),
    );
  }
}

async function moveBack(place: string): Promise<void> {
  const { cardId, from } = (await readRemoved())[place] ?? {};
  if (cardId === undefined || from === undefined || (await areWorktreesAway(place))) return;
  const isMoved = await entryExists(place);
  // Its agent may have gone on there. What was moved then stays for good, and the card's answer names it.
  if (isMoved && (await entryExists(from))) return note(place, { cardId, kept: await readdir(place) });
  if (isMoved) await rename(place, from);
  await note(place, undefined);
}

/** Deletes all but the `kept` paths of a folder that was put away: its caches now, the rest in a few days or with `isNow`. */
export async function letGo(
  place: string,
  cardId: string,
  kept: readonly string[] = [],
  { isNow = false } = {},
): Promise<void> {
  await note(place, { cardId, kept, goesAt: Date.now() + (isNow ? 0 : WAIT_MS) });
  const stays = new Set(kept);
  const clearing = clear(place, (path) => !stays.has(path) && (path.endsWith("/") || isOfTools(path)));
  inBackground(
    "worktree",
    `${place} is not cleared yet`,
    clearing.then(() => clearRemovedWorktrees()),
  );
}

/** Where the files are that only a card's removed worktrees had. */
export async function keptOf(cardId: string): Promise<LeftBehind[]> {
  const places: LeftBehind[] = [];
  for (const [path, { kept = [], ...removed }] of Object.entries(await readRemoved())) {
    const isKept = removed.cardId === cardId && kept.length > 0 && (await entryExists(path));
    if (isKept) places.push({ path, files: [...kept] });
  }
  return places;
}

let lastClearing = Promise.resolve();

/**
 * Deletes what has waited long enough, or takes up too much. Calls run one after the other, otherwise a late one could delete
 * a card's next folder, which may get the same path.
 */
export function clearRemovedWorktrees(now = Date.now()): Promise<void> {
  const clearing = lastClearing.then(() => clearWaiting(now));
  lastClearing = clearing.catch(() => undefined);
  return clearing;
}

async function clearWaiting(now: number): Promise<void> {
  const waiting = Object.entries(await readRemoved())
    .flatMap(([place, { goesAt, ...removed }]) => (goesAt === undefined ? [] : { place, goesAt, ...removed }))
    .sort((one, other) => other.goesAt - one.goesAt);
  let used = 0;
  for (const { place, cardId, kept = [], goesAt } of waiting) {
    // Its disk isn't connected. The record must stay, otherwise nobody finds the folder again.
    if (!(await entryExists(place)) && (await areWorktreesAway(place))) continue;
    const size = goesAt > now ? await sizeOf(place) : Number.POSITIVE_INFINITY;
    if (used + size <= Math.min(MAX_WAITING_KB, await freeAt(place))) {
      used += size;
      continue;
    }
    const stays = new Set(kept);
    await clear(place, (path) => !stays.has(path));
    await note(place, (await entryExists(place)) ? { cardId, kept } : undefined);
  }
}

/** Removed worktrees of which nothing was to stay, and something did: only root can delete what containers write. */
export async function undeletedWorktrees(): Promise<string[]> {
  const places: string[] = [];
  for (const [place, { kept, goesAt }] of Object.entries(await readRemoved())) {
    if (kept?.length === 0 && goesAt === undefined && (await entryExists(place))) places.push(place);
  }
  return places;
}

/** What is free on a folder's disk, in kilobytes. */
async function freeAt(folder: string): Promise<number> {
  return statfs(folder).then(
    ({ bavail, bsize }) => (bavail * bsize) / 1024,
    () => 0,
  );
}

/** In kilobytes. */
async function sizeOf(folder: string): Promise<number> {
  const { stdout } = await runProcess("du", ["-sk", folder]);
  return Number.parseInt(stdout, 10) || 0;
}

async function readRemoved(): Promise<RemovedWorktrees> {
  return (await readJsonFile<RemovedWorktrees>(getRemovedWorktreesPath())) ?? {};
}

async function note(place: string, removed: RemovedWorktree | undefined): Promise<void> {
  await updateJsonFile(getRemovedWorktreesPath(), (known) => ({ ...known, [place]: removed }));
}

/** Deletes what may go of a folder. The path of a folder in it ends with "/". */
async function clear(top: string, mayGo: (path: string) => boolean, folder = ""): Promise<void> {
  const entries = await readdir(join(top, folder), { withFileTypes: true }).catch(() => []);
  const paths = entries.map((entry) => folder + entry.name + (entry.isDirectory() ? "/" : "")).filter(mayGo);
  // Go and others write-protect their caches.
  if (paths.length > 0) await chmod(join(top, folder), 0o700).catch(() => undefined);
  // Containers leave files that only other accounts can delete.
  await mapSideBySide(paths, FILES_AT_ONCE, async (path) => {
    if (!path.endsWith("/")) await rm(join(top, path)).catch(() => undefined);
  });
  for (const path of paths) if (path.endsWith("/")) await clear(top, mayGo, path);
  // Fails while something is left in it.
  await rmdir(join(top, folder)).catch(() => undefined);
}
