import { type BigIntStats, lstatSync, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { digestOf } from "../../lib/digest.js";
import { gitlinkLines, gitlinksDigest, LIST_INDEX } from "./git-scan/index-listing.js";
import { listFromIndex } from "./git-scan/read-index.js";
import { MAX_INDEX_BYTES, runScanGit } from "./git-scan/run-scan-git.js";
import { FILES_AT_ONCE, mapInParallel } from "./map-in-parallel.js";
import { isRegular, openRegularFile, readRegularFile } from "./regular-file.js";

/** A path that a scan depended on, and its state at that time. */
export type WatchedFile = ContentRecord | PresenceRecord | SignRecord | GitlinksRecord;

interface ContentRecord {
  readonly kind: "content";
  readonly path: string;
  readonly sig: string;
  /** The digest of what the file contained during the whole scan. */
  readonly digest?: string;
}

/** Records whether a path, such as a `.git`, is a folder, a file or missing. Changes inside the folder don't matter. */
interface PresenceRecord {
  readonly kind: "presence";
  readonly path: string;
  readonly sig: string;
}

/** Records only whether something exists at a path, or whether it is a link. Everything else may change. */
interface SignRecord {
  readonly kind: "existence" | "link";
  readonly path: string;
  readonly sig: string;
}

/** Records which submodules and tracked hooks an index names, because the index itself changes all the time. */
interface GitlinksRecord {
  readonly kind: "gitlinks";
  readonly path: string;
  sig: string;
  readonly top: string;
  readonly gitArgs: readonly string[];
  readonly gitlinks: string;
  readonly tracked: readonly string[];
}

const MISSING = "missing";
const THERE = "there";
/** File systems store times in steps, so two changes within one step look the same. */
const TIME_STEP_MS = 20;

/**
 * Records the state of a file or folder that is read after `readSince`. If it changed around that time, its signature
 * never matches again, because what was read may be older than the recorded state.
 */
export async function watchContent(path: string, readSince = Date.now()): Promise<WatchedFile> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  if (!stats) return { kind: "content", path, sig: MISSING };
  const isFresh = Number(stats.ctimeNs / 1_000_000n) >= readSince - TIME_STEP_MS;
  return { kind: "content", path, sig: contentSig(stats) + (isFresh ? ":changed-while-read" : "") };
}

export function watchAll(paths: readonly string[], readSince = Date.now()): Promise<WatchedFile[]> {
  return mapInParallel(paths, FILES_AT_ONCE, (path) => watchContent(path, readSince));
}

export async function watchPresence(path: string): Promise<WatchedFile> {
  return { kind: "presence", path, sig: await presenceSignature(path) };
}

/** Converts the record of a file whose existence matters, but not its content. */
export function asExistence({ path, sig }: WatchedFile): WatchedFile {
  return { kind: "existence", path, sig: sig === MISSING ? MISSING : THERE };
}

export function watchLink(path: string): WatchedFile {
  return { kind: "link", path, sig: signatureNow({ kind: "link", path }) };
}

/**
 * Records the index at `path`. `sig` must be from before `listing` was read, otherwise a change in between would go
 * unnoticed.
 */
export async function watchGitlinks(
  { path, sig }: WatchedFile,
  repository: { top: string; gitArgs: readonly string[] },
  listing: { listing: string; gitlinks: readonly string[] },
  tracked: readonly string[],
): Promise<WatchedFile> {
  const gitlinks = await gitlinksDigest(listing, tracked);
  return { kind: "gitlinks", path, sig, ...repository, gitlinks, tracked };
}

/**
 * Adds a digest, so that a file counts as unchanged if it was only rewritten. Git does that with a repository's
 * settings whenever a branch is deleted. Call this at the end of a scan: if the file hasn't changed since the
 * beginning, the digest is that of what the scan read.
 */
export async function withDigest(record: WatchedFile): Promise<WatchedFile> {
  if (record.kind !== "content") return record;
  const digest = await digestOfFile(record.path);
  const isSame = digest !== null && (await contentSignature(record.path)) === record.sig;
  return isSame ? { ...record, digest } : record;
}

async function digestOfFile(path: string): Promise<string | null> {
  return readRegularFile(path).then(digestOf, () => null);
}

export async function contentSignature(path: string): Promise<string> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats ? contentSig(stats) : MISSING;
}

function contentSig(stats: BigIntStats): string {
  return [stats.size, stats.mtimeNs, stats.ctimeNs, stats.ino, stats.mode].join(":");
}

async function presenceSignature(path: string): Promise<string> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats ? presenceSig(stats) : MISSING;
}

function presenceSig(stats: BigIntStats): string {
  return stats.isDirectory() ? "dir" : ["file", stats.size, stats.mtimeNs, stats.ino].join(":");
}

const CHECKS_AT_A_TIME = 500;

/**
 * Checks whether a new scan would read the same. This runs before every git command and usually checks only about a
 * dozen files. For so few, synchronous calls are faster than asynchronous ones.
 */
export async function areUnchanged(watched: readonly WatchedFile[]): Promise<boolean> {
  const changed: [record: WatchedFile, sig: string][] = [];
  for (const [index, record] of watched.entries()) {
    if (index % CHECKS_AT_A_TIME === CHECKS_AT_A_TIME - 1) await nextTurn();
    const sig = signatureNow(record);
    if (sig !== record.sig) changed.push([record, sig]);
  }
  let isSame = true;
  await mapInParallel(changed, FILES_AT_ONCE, async ([record, sig]) => {
    if (isSame && !(await isSameInEffect(record, sig))) isSame = false;
  });
  return isSame;
}

function signatureNow({ kind, path }: Pick<WatchedFile, "kind" | "path">): string {
  try {
    if (kind === "link") {
      const stats = lstatSync(path, { throwIfNoEntry: false });
      return stats?.isSymbolicLink() ? `link:${stats.ino}:${stats.ctimeMs}` : MISSING;
    }
    const stats = statSync(path, { bigint: true, throwIfNoEntry: false });
    if (!stats) return MISSING;
    if (kind === "existence") return THERE;
    return kind === "presence" ? presenceSig(stats) : contentSig(stats);
  } catch {
    return MISSING;
  }
}

/** Checks whether a scan would still find the same, although this file has changed. */
async function isSameInEffect(record: WatchedFile, sig: string): Promise<boolean> {
  if (record.kind === "content") {
    return record.digest !== undefined && (await digestOfFile(record.path)) === record.digest;
  }
  if (record.kind !== "gitlinks") return false;
  const listing = await listGitlinks(record);
  if (listing === null) return false;
  const gitlinks = await gitlinkLines(listing);
  if ((await gitlinksDigest({ listing, gitlinks }, record.tracked)) !== record.gitlinks) return false;
  record.sig = sig;
  return true;
}

/**
 * Lists the submodules and tracked hooks in the index. If that fails, lists the whole index with git. Null if git can't
 * read it either.
 */
async function listGitlinks({ path, top, gitArgs, tracked }: GitlinksRecord): Promise<string | null> {
  if (!(await isRegular(path))) return null;
  const lines = await readIndex(path, tracked).catch(() => null);
  if (lines !== null) return lines;
  const listing = await runScanGit(top, [...gitArgs, ...LIST_INDEX], { maxBytes: MAX_INDEX_BYTES });
  return listing.code === 0 ? listing.stdout : null;
}

async function readIndex(path: string, tracked: readonly string[]): Promise<string | null> {
  const { file, stats } = await openRegularFile(path);
  try {
    return stats.size > MAX_INDEX_BYTES ? null : await listFromIndex(file, stats.size, tracked);
  } finally {
    await file.close();
  }
}
