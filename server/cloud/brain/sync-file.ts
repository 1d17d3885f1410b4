import { isBugLogPath } from "../../agents/memory/synced-paths.js";
import { digestOf } from "../../lib/digest.js";
import { type BrainIndexEntry, download, toText, upload } from "./brain-files.js";
import { type Decision, decide, type Sides } from "./decide.js";
import type { Mark } from "./mark.js";
import { inLocalForm, mergeTexts } from "./merge-texts.js";
import type { OpenFile, OpenSync } from "./sync-job.js";
import { noteSyncedBugRows } from "./synced-bug-rows.js";
import { layAside, writeSyncedFile } from "./workspace-files.js";

const TRIES = 3;

/** Settles one file between workspace and cloud, and says how. */
export async function syncBrainFile(sync: OpenSync, file: OpenFile): Promise<Decision["outcome"]> {
  const { key } = file;
  let entry = sync.index?.get(key);
  for (let tries = 1; tries <= TRIES; tries++) {
    const decision = await decideFile(sync, file, entry);
    sync.signal.throwIfAborted();
    if (decision.aside !== undefined) await layAside(file, decision.aside);
    if (decision.there === undefined) return carryOut(sync, file, decision, entry);
    await sync.cache.announce([{ key, text: decision.there }]);
    // A teammate may have sent theirs since we looked. Ours would replace it, and soon on their machine too. So this is the
    // last thing before it goes: whatever came in between would go unseen.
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
  // Where only the workspace has changed, its text wins whatever the history says.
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
  // An upload that was cut off did arrive: this is our own text, and no teammate's.
  const isOwn = mark?.state === "sending" && remote !== null && digestOf(remote) === mark.localHash;
  return { base: isOwn ? remote : base, local, remote };
}

/** Downloads a text only when this machine has not had it yet. */
async function remoteSideFor(
  { index, cache, slug, cloud, signal }: OpenSync,
  { key, base }: OpenFile,
  entry: BrainIndexEntry | undefined,
): Promise<string | null> {
  if (index && !entry) return null;
  const known = entry && (await cache.textOf(key, entry.etag, base));
  return known ? known.toString() : download(slug, key, cloud, signal);
}

/** The losing text lies aside by now. In an order that loses no text, and that the next sync can take up wherever it is cut off. */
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
  // Both sides keep their old common text where ours is gone, and the next sync finds that both have changed. No file
  // waits for that: this look is also the one that the next upload begins with.
  const isThere = sent === null ? Promise.resolve(true) : isStillThere(sync, key, sent);
  cache.after(isThere.then((isOurs) => isOurs && settle(sent)));
  return outcome;
}

/** A teammate who looked when we did may have put theirs in the place of ours. */
async function isStillThere({ latestIndex }: OpenSync, key: string, etag: string): Promise<boolean> {
  const latest = await latestIndex().catch(() => undefined);
  return latest === null || latest?.get(key)?.etag === etag;
}
