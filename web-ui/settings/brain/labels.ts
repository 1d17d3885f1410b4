/*
 * Turns the codes in the brain's log and in its runs into the texts that the settings pages show.
 * Reason codes go through lookup tables, and an unknown code gets a general text instead of
 * appearing raw. The functions for skipped items and event times build on these lookups and on the
 * fields that an event marks as not recorded. Nothing here keeps state between calls.
 */
import { ownValue } from "../../../common/json.js";
import type { BrainLogEntry, BrainLogEvent } from "../../../common/records/brain-log.js";
import { dayTimeText } from "../../shell/dates.js";

/** The filter offers the actions in this order. */
export const brainActionLabels: Record<BrainLogEvent["action"], string> = {
  added: "Added",
  updated: "Updated",
  replaced: "Replaced",
  known: "Already known",
  refused: "Refused",
  blocked: "Blocked",
  edited: "Edited",
  moved: "Moved",
  pinned: "Pinned",
  unpinned: "Unpinned",
  archived: "Archived",
  restored: "Restored",
  removed: "Removed",
  allowed: "Allowed",
  erased: "Erased",
  approved: "Approved",
  rejected: "Rejected",
};

/** Who added an entry. */
export const brainOriginLabels: Record<BrainLogEntry["addedBy"], string> = {
  load: "Load the Brain",
  session: "Session",
  person: "Person",
  assistant: "Assistant",
};

export const ENTRY_TYPES = ["decision", "convention", "fact", "gotcha", "reference", "note"].map((type) => ({
  value: type,
  label: type,
}));

/**
 * Full sentences, because each one is shown as the whole explanation of a refusal.
 */
const refusals: Readonly<Record<string, string>> = {
  "evidence-not-found": "The quote was not in the email or document.",
  "verifier-unsupported": "The email or document does not support it.",
  "owner-not-found": "The person named as its owner is not in the email or document.",
  "speaker-wrong": "It names the wrong person as the speaker.",
  "speaker-not-participant": "The person named as its speaker is not in the email or document.",
  "not-about-client": "It is not about the client.",
  "date-mismatch": "Its date is not the date of the email or document.",
};

/**
 * Takes any value. One that isn't a string, or that the table doesn't have, gives the general
 * sentence.
 */
export const refusalReasonText = (reason: unknown) =>
  (typeof reason === "string" && ownValue(refusals, reason)) || "A quality check refused it.";

/**
 * Fragments without a capital or a period, unlike the sentences in `refusals`.
 */
const skips: Readonly<Record<string, string>> = {
  "no-client-domain": "no client address",
  bulk: "newsletter or other bulk mail",
  "unsupported-type": "a file type that cannot be read",
  "already-processed": "loaded before",
  blocked: "blocked by an admin",
  "over-cap": "over the limit of one run, so a later run reads it",
  "failed-permanent": "could not be read after 3 tries",
};

/**
 * All unknown codes get the same text, so `groupSkipped` puts them into one group.
 */
const skipReasonText = (reason: string) => ownValue(skips, reason) ?? "another reason";

export interface SkippedGroup {
  why: string;
  /**
   * Can be higher than the number of titles, which stay empty when the group was built from the
   * run's counts.
   */
  count: number;
  /** The titles of the skipped emails and documents. They are only known on the machine where the run took place. */
  titles: string[];
}

/**
 * Groups what a run has skipped by reason. Uses the run's counts if `items` is empty, because only the machine where
 * the run took place knows the items.
 */
export function groupSkipped(
  items: readonly { status: string; title: string }[],
  counts: Readonly<Record<string, number>>,
): SkippedGroup[] {
  // The key is the text and not the code, so codes with the same text merge. Example: counts of
  // bulk 2, x 1 and y 3 give "newsletter or other bulk mail" with 2 and "another reason" with 4.
  // The map also keeps the order in which the reasons first appear.
  const groups = new Map<string, SkippedGroup>();
  // Returns the object that is stored in the map, so the callers can add to its count and titles
  // directly.
  const groupOf = (reason: string) => {
    const why = skipReasonText(reason);
    const group = groups.get(why) ?? { why, count: 0, titles: [] };
    groups.set(why, group);
    return group;
  };
  for (const { status, title } of items) {
    // Cuts by length without looking at the prefix: "skipped:bulk" becomes "bulk". Callers must
    // pass only items whose status starts with "skipped:".
    const group = groupOf(status.slice("skipped:".length));
    group.count += 1;
    group.titles.push(title || "No title");
  }
  // Only one source may be used, otherwise the same skipped items would be counted twice.
  if (items.length === 0)
    for (const [reason, count] of Object.entries(counts)) groupOf(reason).count += count;
  return [...groups.values()];
}

/**
 * An event lists in `detail.notRecorded` the fields whose values it lacks. If that isn't an array,
 * the field counts as recorded.
 */
export function isNotRecorded({ detail }: Pick<BrainLogEvent, "detail">, field: string): boolean {
  return Array.isArray(detail.notRecorded) && detail.notRecorded.includes(field);
}

export function eventTimeLabel(
  event: Pick<BrainLogEvent, "detail" | "at" | "backfilled" | "action">,
): string {
  // If the time is missing but the actor is recorded, `at` is labelled as the time of the run
  // instead of the event's own time.
  const hasNoTime = isNotRecorded(event, "at");
  if (hasNoTime && isNotRecorded(event, "actorName")) return "Time not recorded";
  // Backfilled "known" and "refused" events get the run label even if their time counts as
  // recorded.
  const isOfRun = event.backfilled && (event.action === "known" || event.action === "refused");
  return hasNoTime || isOfRun ? `Run of ${dayTimeText(event.at)}` : dayTimeText(event.at);
}

export const safeSourceUrl = (url: unknown) =>
  typeof url === "string" && url.startsWith("https://") ? url : null;
