import { isDeepStrictEqual } from "node:util";
import type { BrainLoadKind, BrainLoadProfile } from "../../../common/records/brain-load.js";

export const KINDS: readonly BrainLoadKind[] = ["gemini", "drive", "gmail"];

/**
 * The time up to which each kind of source has been read, in milliseconds since the epoch. It only counts for the
 * settings that it was read with, because a folder that is added later also brings older documents.
 */
export interface Watermarks extends Partial<Record<BrainLoadKind, number>> {
  setups?: Partial<Record<BrainLoadKind, unknown>>;
  /** The address of the team cloud that got the facts. Another cloud has none of them. */
  cloud?: string;
  /** Increases with each reload, so that a run notices a reload that happens while it works. */
  reloads?: number;
}

/** What the watermarks need to know about an item of a run. */
export interface TrackedItem {
  kind: BrainLoadKind;
  modifiedAt: number;
  /** Whether the item needs no more work. */
  isSettled: boolean;
}

/** Returns the settings that decide which items of a kind are found. */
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

/**
 * Returns the watermark of a kind. Undefined if there is none, or if the settings have changed since it was stored. Old
 * watermarks have no settings and always count.
 */
function validWatermark(
  watermarks: Watermarks,
  profile: BrainLoadProfile,
  kind: BrainLoadKind,
): number | undefined {
  const setup = watermarks.setups?.[kind];
  const holds = setup === undefined || isDeepStrictEqual(setup, setupOf(profile, kind));
  return holds ? watermarks[kind] : undefined;
}

/** Returns the time from which a kind of source is read. */
export function sinceOf(watermarks: Watermarks, profile: BrainLoadProfile, kind: BrainLoadKind): number {
  return validWatermark(watermarks, profile, kind) ?? new Date(`${profile.backfillFrom}T00:00:00`).getTime();
}

export interface Progress {
  profile: BrainLoadProfile;
  /** The watermarks as the run last read or wrote them. */
  seen: Watermarks;
  items: readonly TrackedItem[];
  /** Kinds of which the run may have missed some items. Their watermarks must not move. */
  blocked: ReadonlySet<BrainLoadKind>;
}

/** Returns the watermarks to store after a run. They never pass an item that still needs work. */
export function advanceWatermarks(
  stored: Watermarks,
  { profile, seen, items, blocked }: Progress,
): Watermarks {
  const next: Watermarks = { ...stored, setups: { ...stored.setups } };
  const hasReloaded = (stored.reloads ?? 0) !== (seen.reloads ?? 0);
  for (const kind of KINDS) {
    const wasLowered = (stored[kind] ?? 0) < (seen[kind] ?? 0);
    // A reload wants items to be read again. This run read them before the reload, so it must not move the watermark
    // past them.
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

/** Moves the watermarks to before these items, so that the next run reads them again. */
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
