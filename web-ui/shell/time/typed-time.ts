import { localDateString, localTimeString, splitMinutes } from "../../../common/time/clock.js";
import { type FittedTime, fitTime, type MeasuredTime, type TimePart, type TypedParts } from "./fit-time.js";

/** How far a time may be in the future, because the clocks of two machines are never exactly the same. */
const SLACK_MS = 60_000;

/** What the user has typed about a time and its length, as a form keeps it. */
export interface TypedTime extends TypedParts {
  /**
   * Texts that aren't a valid time yet. The start may also be empty on purpose, for example in Teamwork, where the
   * entry then belongs to the whole day.
   */
  texts: { date?: string; start?: string; end?: string };
  /** Whether the user has chosen a date. The times that they type are then on that day. */
  hasDate?: true;
  /** Identifies the hours that the form offered. For any other hours, a typed duration doesn't count. */
  offered: string;
  /** The length of the typed time, in minutes. */
  length: number;
}

export const NOTHING_TYPED: TypedTime = { order: [], texts: {}, offered: "", length: 0 };

/** The values of a form's fields. */
export interface TimeFields extends FittedTime {
  date: string;
  startTime: string;
  endTime: string;
  /** The day of the entry. While the user is typing another date, this is still the old one. */
  day: string;
  /** Says which duration the user typed before the hours changed. Null if there is none. */
  hint: string | null;
  /** Why the time can't be logged. Null if it can. */
  problem: string | null;
  /** Returns what the user has typed, including this change of a field. */
  type(part: TimePart | "date", value: string | number): TypedTime;
}

interface Offer extends MeasuredTime {
  /** Identifies the hours that the form offers. */
  offered: string;
}

export function timeFields(offer: Offer, typed: TypedTime, hasBreaks = false): TimeFields {
  const { offered } = offer;
  // Use the current time if it is later, because the form may have been open for a long time.
  const now = Math.max(offer.now, Date.now());
  const isForOthers = typed.length > 0 && typed.offered !== offered;
  const known = isForOthers ? withoutDuration(typed) : typed;
  const fitted = fitTime(offer, known, hasBreaks);
  const { texts } = known;
  const [start, end] = [new Date(fitted.start), new Date(fitted.end)];
  return {
    ...fitted,
    day: localDateString(start),
    date: texts.date ?? localDateString(start),
    startTime: texts.start ?? localTimeString(start),
    endTime: texts.end ?? localTimeString(end),
    hint: isForOthers ? `You had typed ${shortDuration(typed.length)}.` : null,
    problem: problemOf(fitted, now),
    type(part, value) {
      const next = withPart(known, part, value, { shown: fitted, began: offer.startedAt, now });
      const isAboutLength = next.order.includes("minutes") || next.order.length > 1;
      const length = isAboutLength ? fitTime(offer, next, hasBreaks).minutes : 0;
      return { ...next, offered, length };
    },
  };
}

/** Removes the typed duration and end. Keeps the start, because it says when the work was and not how long it took. */
function withoutDuration(typed: TypedTime): TypedTime {
  const order = typed.order.filter((part) => part === "start");
  return { ...typed, order };
}

interface KnownTimes {
  shown: FittedTime;
  /** When the measured work started. */
  began: number;
  now: number;
}

function withPart(
  typed: TypedTime,
  part: TimePart | "date",
  value: string | number,
  known: KnownTimes,
): TypedTime {
  const { shown } = known;
  if (typeof value === "number") return placed(typed, "minutes", value);
  if (part === "minutes") return typed;
  const { [part]: _, ...texts } = typed.texts;
  const moment = part === "date" ? usable(dayOf(shown.start, value)) : momentOf(typed, part, value, known);
  if (moment === null) {
    const order = value ? typed.order : typed.order.filter((other) => other !== part);
    return { ...typed, order, texts: { ...texts, [part]: value } };
  }
  if (part !== "date") return placed({ ...typed, texts }, part, moment);
  const next = { ...typed, texts, hasDate: true as const };
  // If the user has typed an end, it moves to that day as well.
  const end = typed.end !== undefined ? typed.end + moment - shown.start : undefined;
  return typed.order.includes("start")
    ? { ...next, start: moment, end }
    : { ...next, start: moment, end, order: ["start", ...typed.order] };
}

function placed(typed: TypedTime, part: TimePart, value: number): TypedTime {
  const order = [...typed.order.filter((other) => other !== part), part];
  return { ...typed, [part]: value, order };
}

/** Returns the moment that a typed start or end stands for. Null if the text isn't a valid time yet. */
function momentOf(
  { hasDate }: TypedTime,
  part: "start" | "end",
  value: string,
  { shown, began, now }: KnownTimes,
): number | null {
  // In some forms, each field also contains the date.
  if (value.includes("T")) return usable(value);
  const on = (time: number) => usable(`${localDateString(new Date(time))}T${value}`);
  if (hasDate) return on(shown[part]);
  const [then, today] = [on(began), on(now)];
  if (then === null || today === null || today > now + SLACK_MS) return then;
  // The work may have continued after midnight. So a typed end is today's if it would otherwise be before the measured
  // start, and a typed start is today's if that is closer to the measured one.
  const isToday = part === "end" ? then < began : today - began < Math.abs(then - began);
  return isToday ? today : then;
}

const dayOf = (time: number, date: string) => `${date}T${localTimeString(new Date(time))}`;

/**
 * Returns the moment, or null if the text isn't a valid time yet. While the user is typing a year, it starts with
 * zeros, which isn't valid either.
 */
function usable(text: string): number | null {
  const moment = Date.parse(text);
  return moment > 0 ? moment : null;
}

function problemOf({ end, minutes }: FittedTime, now: number): string | null {
  if (minutes === 0) return "Enter a duration before logging.";
  if (end <= now + SLACK_MS) return null;
  return `This time would end at ${localTimeString(new Date(end))}, which is still to come.`;
}

/** Returns a text such as "0m", "45m", "2h" or "1h 5m". */
export function shortDuration(all: number): string {
  const { hours, minutes } = splitMinutes(all);
  return [hours > 0 && `${hours}h`, (minutes > 0 || hours === 0) && `${minutes}m`].filter(Boolean).join(" ");
}
