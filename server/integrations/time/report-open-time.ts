import { DONE_COLUMN } from "../../../common/records/columns.js";
import { formatMinutes } from "../../../common/time/clock.js";
import { TIME_TRACKERS, type TimeDestination } from "../../../common/time/trackers.js";
import { errorMessage } from "../../lib/log.js";
import { type CardTimes, changeCardTimes } from "../../store/sessions/card-times.js";
import { hasNotice, removeNotice, writeNotice } from "../tickets/notices.js";
import type { DoneCard } from "./log-done-card.js";
import type { TimeDestinationFacts } from "./time-settings.js";
import { LEAST_FURTHER_MS, type WorkSpan } from "./work-span.js";

/** For a notice about time that names no ticket. */
const writeTimeNotice = (slug: string, cardId: string, message: string) =>
  writeNotice(slug, cardId, "time", { issueKey: "", message, at: new Date().toISOString() });

export function wasReported({ entryId, clockMs }: WorkSpan, { told }: CardTimes): boolean {
  return told?.entryId === entryId && clockMs - told.clockMs < LEAST_FURTHER_MS;
}

/** What was told stays open, also when the card goes back and gets another session. */
export function noteReported(slug: string, cardId: string, span: WorkSpan): Promise<CardTimes> {
  const { from, entryId, clockMs, since, beganMs } = span;
  const open = from === "session" && since !== null && { since, throughMs: beganMs };
  return changeCardTimes(slug, cardId, (times) => ({ ...times, ...open, told: { entryId, clockMs } }));
}

/** Somebody has dealt with the time: from the next session on it counts no more. */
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
  /** As they were before. */
  times: CardTimes;
}

/** Leaves no line in the card's notes: somebody may be logging the time at this moment. */
export async function reportOpenTime(
  { slug, board, card: { id } }: DoneCard,
  span: WorkSpan,
  { destination, facts, times }: OpenTime,
): Promise<void> {
  const message = openTimeMessage(span, destination, facts);
  // Facts take a while, and a card that came back is not finished.
  if (!message || (await board.getCard(id))?.columnId !== DONE_COLUMN) return;
  await writeTimeNotice(slug, id, message);
  const { logged } = await noteReported(slug, id, span);
  // Another process may have logged it meanwhile.
  if (logged?.at !== times.logged?.at) await removeNotice(slug, id, ["time"]);
}

/** Null for time that no tracker is waiting for. */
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

/** For a card that took more than trackers take at once. */
export async function reportRest(
  slug: string,
  cardId: string,
  { seconds, beyondMs }: WorkSpan,
): Promise<void> {
  const [logged, left] = [seconds, beyondMs / 1000].map((part) => formatMinutes(Math.round(part / 60)));
  const message = `Time was logged in part: ${logged}, the most that one entry takes. Log the other ${left} with Log time.`;
  await writeTimeNotice(slug, cardId, message);
}

/** What a tracker has of a span. */
export interface LoggedSpan {
  tracker: TimeDestination;
  seconds: number;
}

/**
 * For a service that has had the entry since an earlier try, whose answer got lost, and keeps it as it was: without what was
 * worked after that.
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

/** For a failure on this machine, such as a full disk, before or after an entry was made. */
export async function reportUnknown(slug: string, cardId: string, error: unknown): Promise<void> {
  const reason = errorMessage(error).replace(/\.$/, "");
  const message = `Nobody knows whether this card's time was logged: ${reason}. Look in your time tracker first.`;
  await writeTimeNotice(slug, cardId, message);
}

/** For an entry that may be there or not, as long as the tracker can't be asked. */
export async function reportLostAnswer(
  slug: string,
  cardId: string,
  tracker: TimeDestination,
): Promise<void> {
  if (await hasNotice(slug, cardId, "time")) return;
  const message = `${TIME_TRACKERS[tracker]} did not answer, so this card's time may be there already. Look there first.`;
  await writeTimeNotice(slug, cardId, message);
}
