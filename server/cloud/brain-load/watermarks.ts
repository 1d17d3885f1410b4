import { isDeepStrictEqual } from "node:util";
import type { BrainLoadKind, BrainLoadProfile } from "../../../common/records/brain-load.js";

export const KINDS: readonly BrainLoadKind[] = ["gemini", "drive", "gmail"];

/**
 * Up to when each kind of source has been read, in milliseconds since the epoch. That holds only for the setup it was
 * read with: a folder that is added later brings its older documents too.
 */
export interface Watermarks extends Partial<Record<BrainLoadKind, number>> {
  setups?: Partial<Record<BrainLoadKind, unknown>>;
  /** The team cloud that got what was read. Another one has none of it. */
  cloud?: string;
  /** Grows with each reload, so that a run notices one that happens meanwhile. */
  reloads?: number;
}

/** An item of a run, as far as its kind's watermark is concerned. */
export interface TrackedItem {
  kind: BrainLoadKind;
  modifiedAt: number;
  /** Nothing is left to do with it. */
  isSettled: boolean;
}

/** What decides which items of a kind there are. */
function setupOf({ sources, domains, backfillFrom }: BrainLoadProfile, kind: BrainLoadKind): unknown {
  const { geminiNotes, drive, gmail } = sources;
  switch (kind) {
    case "gemini":
      return {
        enabled: geminiNotes.enabled,
        folderIds: geminiNotes.folderIds.toSorted(),
        domains: domains.toSorted(),
        backfillFrom,
      };
    case "drive":
      return { folderIds: drive.folderIds.toSorted(), fileIds: drive.fileIds.toSorted(), backfillFrom };
    case "gmail":
      return {
        labelIds: gmail.labelIds.toSorted(),
        query: gmail.query,
        domains: domains.toSorted(),
        backfillFrom,
      };
  }
}

/** Undefined where there is none, or one of another setup. One without a note of its setup holds. */
function validWatermark(
  watermarks: Watermarks,
  profile: BrainLoadProfile,
  kind: BrainLoadKind,
): number | undefined {
  const setup = watermarks.setups?.[kind];
  const holds = setup === undefined || isDeepStrictEqual(setup, setupOf(profile, kind));
  return holds ? watermarks[kind] : undefined;
}

/** From when on a kind is read. */
export function sinceOf(watermarks: Watermarks, profile: BrainLoadProfile, kind: BrainLoadKind): number {
  return validWatermark(watermarks, profile, kind) ?? new Date(`${profile.backfillFrom}T00:00:00`).getTime();
}

export interface Progress {
  profile: BrainLoadProfile;
  /** As the run last read or wrote them. */
  seen: Watermarks;
  items: readonly TrackedItem[];
  /** Kinds of which something may be missing among the items. */
  blocked: ReadonlySet<BrainLoadKind>;
}

/** The stored watermarks after a run has got so far. None passes an item that still needs work. */
export function advanceWatermarks(
  stored: Watermarks,
  { profile, seen, items, blocked }: Progress,
): Watermarks {
  const next: Watermarks = { ...stored, setups: { ...stored.setups } };
  const hasReloaded = (stored.reloads ?? 0) !== (seen.reloads ?? 0);
  for (const kind of KINDS) {
    const wasLowered = (stored[kind] ?? 0) < (seen[kind] ?? 0);
    // What was just made to be read again must not be passed by a run that had looked at it before.
    if (hasReloaded || wasLowered) continue;
    const current = validWatermark(seen, profile, kind);
    const reached = blocked.has(kind) ? undefined : newestBeforeUnsettled(items, kind);
    const value = Math.max(current ?? 0, reached ?? 0);
    if (current === undefined && reached === undefined) continue;
    next[kind] = value;
    next.setups = { ...next.setups, [kind]: setupOf(profile, kind) };
  }
  return next;
}

function newestBeforeUnsettled(items: readonly TrackedItem[], kind: BrainLoadKind): number | undefined {
  let limit = Number.POSITIVE_INFINITY;
  for (const item of items) {
    if (item.kind === kind && !item.isSettled) limit = Math.min(limit, item.modifiedAt);
  }
  let newest: number | undefined;
  for (const item of items) {
    if (item.kind !== kind || !item.isSettled || item.modifiedAt >= limit) continue;
    newest = Math.max(newest ?? 0, item.modifiedAt);
  }
  return newest;
}

/** Puts the watermarks before items that are to be read again. */
export function lowerWatermarks(
  stored: Watermarks,
  items: readonly Pick<TrackedItem, "kind" | "modifiedAt">[],
): Watermarks {
  const next: Watermarks = { ...stored, reloads: (stored.reloads ?? 0) + 1 };
  for (const { kind, modifiedAt } of items) {
    const current = next[kind];
    if (current !== undefined && current >= modifiedAt) next[kind] = modifiedAt - 1;
  }
  return next;
}
