import { localDateString, localTimeString, splitMinutes } from "../../../common/time/clock.js";
import { type FittedTime, fitTime, type MeasuredTime, type TimePart, type TypedParts } from "./fit-time.js";

/** Two clocks are never the same. */
const SLACK_MS = 60_000;

/** What somebody typed about when and how long, as a form keeps it. */
export interface TypedTime extends TypedParts {
  /** What can't be a time, or not yet. An empty start is meant: the entry belongs to the whole day. */
  texts: { date?: string; start?: string; end?: string };
  /** A date was chosen, and times are of that day. */
  hasDate?: true;
  /** The hours that the form offered beside them: for others nobody has typed a duration. */
  offered: string;
  /** How long the time was that was typed. */
  length: number;
}

export const NOTHING_TYPED: TypedTime = { order: [], texts: {}, offered: "", length: 0 };

/** What a form's fields show. */
export interface TimeFields extends FittedTime {
  date: string;
  startTime: string;
  endTime: string;
  /** The day, also while another one is being typed. */
  day: string;
  /** What was typed for hours that have changed since. */
  hint: string | null;
  /** What keeps the time from being logged. */
  problem: string | null;
  /** What is typed then. */
  type(part: TimePart | "date", value: string | number): TypedTime;
}

interface Offer extends MeasuredTime {
  /** Names the hours. */
  offered: string;
}

export function timeFields(offer: Offer, typed: TypedTime, hasBreaks = false): TimeFields {
  const { offered } = offer;
  // The form may be open for long.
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

/** The start stays: it says when, and not how long. */
function withoutDuration(typed: TypedTime): TypedTime {
  const order = typed.order.filter((part) => part === "start");
  return { ...typed, order };
}

interface KnownTimes {
  shown: FittedTime;
  /** When the work began, as it was measured. */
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
  // An end that was typed is on that day as well.
  const end = typed.end !== undefined ? typed.end + moment - shown.start : undefined;
  return typed.order.includes("start")
    ? { ...next, start: moment, end }
    : { ...next, start: moment, end, order: ["start", ...typed.order] };
}

function placed(typed: TypedTime, part: TimePart, value: number): TypedTime {
  const order = [...typed.order.filter((other) => other !== part), part];
  return { ...typed, [part]: value, order };
}

/** Null for what is no time yet. */
function momentOf(
  { hasDate }: TypedTime,
  part: "start" | "end",
  value: string,
  { shown, began, now }: KnownTimes,
): number | null {
  // In a form where each field has a date of its own.
  if (value.includes("T")) return usable(value);
  const on = (time: number) => usable(`${localDateString(new Date(time))}T${value}`);
  if (hasDate) return on(shown[part]);
  const [then, today] = [on(began), on(now)];
  if (then === null || today === null || today > now + SLACK_MS) return then;
  // Work that began late yesterday goes on after midnight. Older work stays on its day.
  const isToday = part === "end" ? then < began : today - began < Math.abs(then - began);
  return isToday ? today : then;
}

const dayOf = (time: number, date: string) => `${date}T${localTimeString(new Date(time))}`;

/** A year that is being typed begins with zeros. */
function usable(text: string): number | null {
  const moment = Date.parse(text);
  return moment > 0 ? moment : null;
}

function problemOf({ end, minutes }: FittedTime, now: number): string | null {
  if (minutes === 0) return "Enter a duration before logging.";
  if (end <= now + SLACK_MS) return null;
  return `This time would end at ${localTimeString(new Date(end))}, which is still to come.`;
}

/** "0m", "45m", "2h" or "1h 5m". */
export function shortDuration(all: number): string {
  const { hours, minutes } = splitMinutes(all);
  return [hours > 0 && `${hours}h`, (minutes > 0 || hours === 0) && `${minutes}m`].filter(Boolean).join(" ");
}
