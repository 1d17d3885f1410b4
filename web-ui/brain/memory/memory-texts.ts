/*
 * Turns backlog counts, sync states and requeue answers into the sentences of the memory screen,
 * and prepares tags and filter values for it. The functions are pure, so they can be tested
 * without drawing anything.
 */
import type { MemoryBacklog, MemoryEntry, MemorySyncState } from "../../../common/records/memory.js";
import { counted } from "../../kit/counted.js";

/**
 * The memory view also writes this number out in its "first 200" text, so change both together.
 */
export const MEMORY_LIST_LIMIT = 200;
const BACKLOG_STALLED_MINUTES = 120;
/**
 * In minutes, like the limit above: 1440 is 24 hours.
 */
const BACKLOG_SWEEP_MISSED_MINUTES = 1440;

export interface BacklogBanner {
  isStuck: boolean;
  text: string;
}

/** Describes the sessions that have not become memories yet. Null if there are none. */
export function backlogBanner(
  backlog: Pick<MemoryBacklog, "pending" | "failed" | "oldestPendingMinutes">,
): BacklogBanner | null {
  const { pending, failed, oldestPendingMinutes: age } = backlog;
  // Failures come first because they need the user even if nothing is pending or the rest is
  // recent.
  if (failed > 0) {
    const text = `${counted(failed, "session")} failed to distill on every try, so the brain stopped retrying them. Fix the cause, then requeue.`;
    return { isStuck: true, text };
  }
  if (pending <= 0) return null;
  const base = `${counted(pending, "session")} still being distilled into memories`;
  // Must come before the shorter limit, since an age above 1440 is also above 120. A null age
  // passes both checks and counts as not stuck.
  if (age !== null && age > BACKLOG_SWEEP_MISSED_MINUTES) {
    const text = `${base}, waiting ${durationText(age)} — longer than the hourly sweep should allow. The automatic sweep has not cleared these; a manual requeue is the remedy.`;
    return { isStuck: true, text };
  }
  if (age !== null && age > BACKLOG_STALLED_MINUTES) {
    const text = `${base}, waiting ${durationText(age)}. Extraction has stopped, not slowed — these need requeueing.`;
    return { isStuck: true, text };
  }
  const text = `${base}. New memories will appear here as it finishes; the list below is unaffected.`;
  return { isStuck: false, text };
}

function durationText(minutes: number): string {
  const hours = Math.floor(minutes / 60);
  // Rounds down at both steps: 121 minutes are 2 hours, and 1500 minutes are 25 hours, shown as 1
  // day.
  return hours < 24 ? counted(hours, "hour") : counted(Math.floor(hours / 24), "day");
}

/** `isNarrowed` is whether a search or a filter may have left out entries. */
export function memoryEmptyText(syncState: MemorySyncState, pending: number, isNarrowed: boolean): string {
  // The sync states come before the counts, because without sync neither "No matches." nor a
  // pending count would explain the empty list.
  if (syncState === "cloud-disabled")
    return "Cloud sync is off, so there is no team memory to read. Turn it on in Settings → Connections → Voxbury.";
  if (syncState === "project-not-synced")
    return "This project is not cloud-synced, so its memory stays on disk and is not searchable here.";
  if (pending > 0) {
    const verb = pending === 1 ? "is" : "are";
    return `${counted(pending, "session")} ${verb} still being distilled into memories, so results may be incomplete.`;
  }
  return isNarrowed ? "No matches." : "No memories yet for this project.";
}

/**
 * Accepts a real array or a JSON text of one. Anything else gives an empty list, so callers can
 * map over the result without a check.
 */
export function memoryTags({ tags }: Pick<MemoryEntry, "tags">): string[] {
  if (Array.isArray(tags)) return tags;
  try {
    // Missing tags become an empty text, which `JSON.parse` rejects, so they end in the catch.
    const list: unknown = JSON.parse(tags ?? "");
    // '["a",1]' gives "a" and "1", while valid JSON that is no array, such as an object, gives no
    // tags.
    return Array.isArray(list) ? list.map(String) : [];
  } catch {
    return [];
  }
}

export const ALL = "all";

/** Returns the distinct values of a field, for a filter. */
export function facetsOf(entries: readonly MemoryEntry[], field: "scope" | "type"): string[] {
  // Empty values are left out, since they would make a blank choice in the filter.
  return [...new Set(entries.map((entry) => entry[field]))].filter(Boolean).sort();
}

export function requeueText(answer: {
  outcome: string;
  requeued: number;
  moreLikely: boolean;
  message?: string;
}): {
  ok: boolean;
  text: string;
} {
  const { outcome, requeued, moreLikely, message } = answer;
  // An empty message falls back to the general sentence too, because `||` is used and not `??`.
  if (outcome !== "ok") return { ok: false, text: message || "Requeue failed." };
  const more = ", the most one click can clear. More are probably still waiting: run it again.";
  return { ok: true, text: `Requeued ${requeued}${moreLikely ? more : "."}` };
}
