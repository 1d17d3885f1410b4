import { DONE_COLUMN } from "../../../common/records/columns.js";
import { formatMinutes } from "../../../common/time/clock.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import { errorMessage } from "../../lib/log.js";
import { type CardTimes, changeCardTimes } from "../../store/sessions/card-times.js";
import { hasNotice, removeNotice, writeNotice } from "../tickets/notices.js";
import type { DoneCard } from "./log-done-card.js";
import type { TimeDestinationFacts } from "./time-settings.js";
import { LEAST_FURTHER_MS, type WorkSpan } from "./work-span.js";

/** Writes a notice about a card's time that names no ticket. */
const writeTimeNotice = (slug: string, cardId: string, message: string) =>
  writeNotice(slug, cardId, "time", { issueKey: "", message, at: new Date().toISOString() });

export function wasReported({ entryId, clockMs }: WorkSpan, { told }: CardTimes): boolean {
  return told?.entryId === entryId && clockMs - told.clockMs < LEAST_FURTHER_MS;
}

/**
 * Records that the user was told about this time. It still counts as not logged, even if the card leaves Done and gets
 * a new session.
 */
export function noteReported(slug: string, cardId: string, span: WorkSpan): Promise<CardTimes> {
  const { from, entryId, clockMs, since, beganMs } = span;
  const open = from === "session" && since !== null && { since, throughMs: beganMs };
  return changeCardTimes(slug, cardId, (times) => ({ ...times, ...open, told: { entryId, clockMs } }));
}

/** Records that the user has dealt with this time. The card's next session then no longer counts it. */
export function noteGivenUp(
  slug: string,
  cardId: string,
  { entryId, clockMs }: WorkSpan,
): Promise<CardTimes> {
  return changeCardTimes(slug, cardId, ({ since: _, ...times }) => ({
    ...times,
    told: { entryId, clockMs },
  }));
}

interface OpenTime {
  destination: TimeDestination | null;
  facts: TimeDestinationFacts;
  /** What was known about the card's hours before its time was reported. */
  times: CardTimes;
}

/**
 * Tells the user about time that isn't logged, with a notice on the card. Adds no line to the card's notes, because the
 * user may be logging the time at this moment.
 */
export async function reportOpenTime(
  { slug, board, card: { id } }: DoneCard,
  span: WorkSpan,
  { destination, facts, times }: OpenTime,
): Promise<void> {
  const message = openTimeMessage(span, destination, facts);
  // Check the column again, because the card may have left Done while the facts were read.
  if (!message || (await board.getCard(id))?.columnId !== DONE_COLUMN) return;
  await writeTimeNotice(slug, id, message);
  const { logged } = await noteReported(slug, id, span);
  // Remove the notice if another process has logged the time in the meantime.
  if (logged?.at !== times.logged?.at) await removeNotice(slug, id, ["time"]);
}

/** Returns the text of the notice. Null if no tracker is set up that could get the time. */
function openTimeMessage(
  { seconds }: WorkSpan,
  destination: TimeDestination | null,
  { available, unclear, note }: TimeDestinationFacts,
): string | null {
  const what = `Time was not logged: ${formatMinutes(Math.round(seconds / 60))} of work.`;
  if (destination) return `${what} Log time sends it to ${TIME_TRACKERS[destination]}.`;
  if (available.length === 0) return null;
  if (unclear && available.includes(unclear.tracker)) return `Time was not logged: ${unclear.reason}.`;
  return note ? `${what} ${note}` : null;
}

/** Tells the user that only a part of the card's time was logged, because one entry can't have all of it. */
export async function reportRest(
  slug: string,
  cardId: string,
  { seconds, beyondMs }: WorkSpan,
): Promise<void> {
  const [logged, left] = [seconds, beyondMs / 1000].map((part) => formatMinutes(Math.round(part / 60)));
  const message = `Time was logged in part: ${logged}, the most that one entry takes. Log the other ${left} with Log time.`;
  await writeTimeNotice(slug, cardId, message);
}

/** How much of a card's time a tracker has. */
export interface LoggedSpan {
  tracker: TimeDestination;
  seconds: number;
}

/**
 * Tells the user that Marrowby has only a part of the card's time. This happens if Marrowby already had the entry from
 * an earlier attempt whose response got lost. It then leaves the entry unchanged, without the time that was worked
 * since.
 */
export async function reportMissing(
  slug: string,
  cardId: string,
  { seconds, beyondMs }: WorkSpan,
  { tracker, seconds: loggedSeconds }: LoggedSpan,
): Promise<void> {
  const left = seconds + beyondMs / 1000 - loggedSeconds;
  const [has, lacks] = [loggedSeconds, left].map((part) => formatMinutes(Math.round(part / 60)));
  const message = `${TIME_TRACKERS[tracker]} has ${has} of this card's time. Log the other ${lacks} with Log time.`;
  await writeTimeNotice(slug, cardId, message);
}

/**
 * Tells the user that we don't know whether the card's time was logged, because something failed on this machine, such
 * as a full disk.
 */
export async function reportUnknown(slug: string, cardId: string, error: unknown): Promise<void> {
  const reason = errorMessage(error).replace(/\.$/, "");
  const message = `Nobody knows whether this card's time was logged: ${reason}. Look in your time tracker first.`;
  await writeTimeNotice(slug, cardId, message);
}

/** Tells the user that the tracker may already have the card's time, because it can't be asked at the moment. */
export async function reportLostAnswer(
  slug: string,
  cardId: string,
  tracker: TimeDestination,
): Promise<void> {
  if (await hasNotice(slug, cardId, "time")) return;
  const message = `${TIME_TRACKERS[tracker]} did not answer, so this card's time may be there already. Look there first.`;
  await writeTimeNotice(slug, cardId, message);
}
