import { isBugLogPath } from "../../agents/memory/synced-paths.js";
import { digestOf } from "../../lib/digest.js";
import { type BrainIndexEntry, download, toText, upload } from "./brain-files.js";
import { type Decision, decide, type Sides } from "./decide.js";
import type { Mark } from "./mark.js";
import { inLocalForm, mergeTexts } from "./merge-texts.js";
import type { OpenFile, OpenSync } from "./sync-job.js";
import { noteSyncedBugRows } from "./synced-bug-rows.js";
import { saveConflictCopy, writeSyncedFile } from "./workspace-files.js";

const TRIES = 3;

/** Syncs one file between the workspace and the cloud, and returns the result. */
export async function syncBrainFile(sync: OpenSync, file: OpenFile): Promise<Decision["outcome"]> {
  const { key } = file;
  let entry = sync.index?.get(key);
  for (let tries = 1; tries <= TRIES; tries++) {
    const decision = await decideFile(sync, file, entry);
    sync.signal.throwIfAborted();
    if (decision.aside !== undefined) await saveConflictCopy(file, decision.aside);
    if (decision.there === undefined) return carryOut(sync, file, decision, entry);
    await sync.cache.announce([{ key, text: decision.there }]);
    // A teammate may have sent another text since we read the index, and ours would replace it. So check this last,
    // directly before the upload.
    const latest = await sync.latestIndex();
    if (!latest || latest.get(key)?.etag === entry?.etag) return carryOut(sync, file, decision, entry);
    entry = latest.get(key);
  }
  throw new Error("It keeps changing in the cloud.");
}

async function decideFile(
  sync: OpenSync,
  file: OpenFile,
  entry: BrainIndexEntry | undefined,
): Promise<Decision> {
  const { key, state, inGit } = file;
  const { isAutomatic } = sync;
  const sides = await sidesOf(sync, file, entry);
  const { base, local, remote } = sides;
  const isBugLog = isBugLogPath(key);
  const areBoth = local !== null && remote !== null;
  const merged = areBoth && (isBugLog || local !== remote) ? await mergeTexts(key, local, remote) : null;
  // Only ask git's history if the cloud's text has changed, too. Otherwise the workspace's text wins anyway.
  const isOpen = areBoth && !merged && local !== remote && remote !== base;
  const history =
    isOpen && inGit ? await sync.git.compareWithGitHistory(inGit, state, local, remote) : NO_HISTORY;
  return decide(sides, { isBugLog, merged, isTracked: state.isTracked, isAutomatic, ...history });
}

const NO_HISTORY = { isHead: false, isRemoteOutdated: false };

async function sidesOf(sync: OpenSync, file: OpenFile, entry: BrainIndexEntry | undefined): Promise<Sides> {
  const mark = sync.cache.markOf(file.key);
  const base = file.base?.toString() ?? null;
  const local = file.local && toText(file.local);
  const remote = await remoteSideFor(sync, file, entry);
  // If the cloud has the text of an interrupted upload, that text is our own and not a teammate's.
  const isOwn = mark?.state === "sending" && remote !== null && digestOf(remote) === mark.localHash;
  return { base: isOwn ? remote : base, local, remote };
}

/**
 * Returns the cloud's text. Null if the cloud doesn't have the file. Downloads it only if this machine doesn't have it
 * yet.
 */
async function remoteSideFor(
  { index, cache, slug, cloud, signal }: OpenSync,
  { key, base }: OpenFile,
  entry: BrainIndexEntry | undefined,
): Promise<string | null> {
  if (index && !entry) return null;
  const known = entry && (await cache.textOf(key, entry.etag, base));
  return known ? known.toString() : download(slug, key, cloud, signal);
}

/**
 * Carries out a decision. The losing text has already been saved. The order of the steps makes sure that no text is
 * lost if the process is killed in between, and that the next sync can continue.
 */
async function carryOut(
  sync: OpenSync,
  file: OpenFile,
  { outcome, here, there, base, isLeftAlone }: Decision,
  entry: BrainIndexEntry | undefined,
): Promise<Decision["outcome"]> {
  const { slug, cloud, signal, cache } = sync;
  const { workspace, key, local, state } = file;
  let text = local && toText(local);
  signal.throwIfAborted();
  if (here !== undefined) {
    const before = text;
    text = await inLocalForm(key, before, here);
    if (isBugLogPath(key)) await noteSyncedBugRows(workspace, key, before, text);
    if (!(await writeSyncedFile(file, text, local, signal))) return "unchanged";
  }
  const settle = (etag: string | null) => {
    const seen = { headBlob: state.headBlob, localHash: digestOf(text ?? "") };
    if (base !== undefined) {
      const isSame = text === null || text === base;
      const mark: Mark | null =
        etag === null ? null : isSame ? { state: "settled", etag } : { state: "seen", etag, ...seen };
      cache.settle(key, file.base, base, mark);
    } else {
      cache.mark(key, etag !== null && isLeftAlone ? { state: "left-alone", etag, ...seen } : null);
    }
  };
  if (there === undefined) {
    settle(entry?.etag ?? null);
    return outcome;
  }
  const sent = await upload(slug, key, there, cloud, signal);
  // If a teammate has replaced our text, keep the old base, so that the next sync finds that both sides have changed.
  // Don't wait for this check here, because it can share its request with the next upload.
  const isThere = sent === null ? Promise.resolve(true) : isStillThere(sync, key, sent);
  cache.after(isThere.then((isOurs) => isOurs && settle(sent)));
  return outcome;
}

/**
 * Checks whether the cloud still has our upload. A teammate who checked at the same time as we did may have replaced
 * it.
 */
async function isStillThere({ latestIndex }: OpenSync, key: string, etag: string): Promise<boolean> {
  const latest = await latestIndex().catch(() => undefined);
  return latest === null || latest?.get(key)?.etag === etag;
}
