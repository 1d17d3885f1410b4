import type { SessionRecord, TimeLogDraft, TimeLogged } from "../../../common/records/session.js";
import {
  cardWorkedMs,
  loggableSeconds,
  MAX_SPAN_MS,
  timeLogSpanStart,
} from "../../../common/time/card-time.js";
import { sessionTimeStart, timeLogEntryId } from "../../../common/time/time-log.js";
import type { TimedCard } from "../../agents/context.js";
import type { CardTimes } from "../../store/sessions/card-times.js";
import { type AgentRunRecord, agentRunWorkedMs } from "./agent-runs.js";

/** Time that was worked on a card. */
export interface WorkSpan {
  /** "card": nobody knows by now who worked on it. */
  from: "session" | "agent run" | "card";
  entryId: string;
  startedAt: string;
  endedAt: string;
  /** What nobody has logged of it. */
  seconds: number;
  /** Too much for one entry. */
  beyondMs: number;
  /** All that was measured of it, by which somebody knows whether it has grown. */
  clockMs: number;
  /** How far the card's own clock has run; undefined when the card can't be read. */
  cardMs: number | undefined;
  /** What that ran on a colleague's machine since this one put the card to rest. */
  elsewhereMs: number;
  /** How far it had run when the span began, and when that was. */
  beganMs: number;
  since: string | null;
  /** The entry after which it began. Nothing logs it by itself then, but it is told. */
  loggedBefore: NonNullable<CardTimes["logged"]> | null;
  draft: TimeLogDraft | undefined;
  /** When the span itself says who worked. */
  agent?: string | undefined;
}

/** All that says who worked on a card, and what was logged of it. */
export interface KnownWork {
  session: Readonly<SessionRecord> | null;
  run: AgentRunRecord | null;
  times: CardTimes;
}

/** Completing a card takes a while after its time is logged, and that is nobody's work. */
export const LEAST_FURTHER_MS = 5 * 60_000;

/** The span of the card's own session, else of the agent that worked on the card by itself, else of its clock. */
export function workSpanOf(card: TimedCard, { session, run, times }: KnownWork, now: Date): WorkSpan {
  const clockMs = ownClockMs(card, { session, times }, now.getTime());
  const cardMs = card.totalTimeMs === undefined ? undefined : clockMs;
  if (!session?.startedAt && run) {
    return { ...agentRunSpan(card.id, run, times, now), cardMs, elsewhereMs: 0, beganMs: 0 };
  }
  const start = startOf({ session, times });
  const logged = (start ? entryOf(card.id, start, session?.timeLogged, times) : times.logged) ?? null;
  const since = logged?.at ?? start;
  const startedAt = timeLogSpanStart(since, now.getTime());
  const beganMs = spanBeganMs({ session, times });
  const workedMs = clockMs - beganMs;
  const leastMs = logged ? LEAST_FURTHER_MS : 0;
  // An entry that an older version has noted doesn't say how much was worked since.
  const isKnown = !logged || times.throughMs !== undefined;
  return {
    from: start ? "session" : "card",
    entryId: since ? nameOf(card.id, since, times) : (times.triedAs ?? timeLogEntryId(card.id, startedAt)),
    draft: session?.timeLogDraft,
    clockMs,
    cardMs,
    elsewhereMs: cardWorkedMs(card, 0, now.getTime()) - clockMs,
    beganMs,
    since,
    loggedBefore: logged,
    ...spanUntil(now, startedAt, isKnown && workedMs >= leastMs ? workedMs : 0),
  };
}

type KnownSession = Pick<KnownWork, "session" | "times">;

const startOf = ({ session, times }: KnownSession) =>
  times.since ?? (session?.startedAt ? sessionTimeStart(session) : null);

/** When the card's time began that nobody has logged; null where nobody knows. */
export function openSince(cardId: string, { session, times }: KnownSession): string | null {
  const start = startOf({ session, times });
  return start && (entryOf(cardId, start, session?.timeLogged, times)?.at ?? start);
}

/** So much of the card's clock is no open time of this machine. */
export function spanBeganMs({ session, times }: Pick<KnownWork, "session" | "times">): number {
  const { since, throughMs = 0 } = times;
  return since ? throughMs : Math.max(session?.cardTimeMsAtStart ?? 0, throughMs);
}

/** The card's clock, as far as this machine let it run. */
function ownClockMs(
  card: TimedCard,
  { session, times: { rest } }: Pick<KnownWork, "session" | "times">,
  now: number,
): number {
  const clockMs = cardWorkedMs(card, 0, now);
  // An agent that was started on a card in progress has put it nowhere.
  const isAtRest =
    rest && !(Date.parse(session?.lastOutputAt ?? "") > Date.parse(rest.at) + LEAST_FURTHER_MS);
  return isAtRest ? Math.min(clockMs, rest.clockMs) : clockMs;
}

function agentRunSpan(
  cardId: string,
  run: AgentRunRecord,
  times: CardTimes,
  now: Date,
): Omit<WorkSpan, "cardMs" | "elsewhereMs" | "beganMs"> {
  const { startedAt: start, timeLogDraft: draft, agent } = run;
  const end = run.endedAt ? new Date(run.endedAt) : now;
  const startedAt = timeLogSpanStart(start, end.getTime());
  const clockMs = agentRunWorkedMs(run, end);
  const loggedBefore = entryOf(cardId, start, run.timeLogged, times) ?? null;
  const entryId = nameOf(cardId, loggedBefore?.at ?? start, times);
  const span = { from: "agent run", entryId, draft, agent, clockMs, loggedBefore, since: start } as const;
  return { ...span, ...spanUntil(end, startedAt, loggedBefore ? 0 : clockMs) };
}

/** An entry may have left under the name that the time had on another board. What is worked later gets one of its own. */
const nameOf = (cardId: string, since: string, { named }: CardTimes) =>
  named?.since === since ? named.entryId : timeLogEntryId(cardId, since);

/** The entry that was made for the time since then, if there is one. */
function entryOf(
  cardId: string,
  start: string,
  noted: TimeLogged | undefined,
  { logged }: CardTimes,
): CardTimes["logged"] {
  if (logged && Date.parse(logged.at) >= Date.parse(start)) return logged;
  return noted?.entryId === timeLogEntryId(cardId, start) ? noted : undefined;
}

function spanUntil(end: Date, since: string, workedMs: number) {
  const spanMs = Math.min(workedMs, MAX_SPAN_MS);
  // It began while the clock was ahead.
  const isAhead = Date.parse(since) > end.getTime();
  const startedAt = isAhead ? new Date(end.getTime() - spanMs).toISOString() : since;
  const seconds = loggableSeconds(workedMs, end.getTime() - Date.parse(startedAt));
  return { startedAt, endedAt: end.toISOString(), seconds, beyondMs: Math.max(0, workedMs - MAX_SPAN_MS) };
}

const MAX_FIRST_LINE = 120;
const MAX_FURTHER_LINES = 5;

/** What an entry says: the outcome in one line, then a list. */
export function timeEntryDescription(
  draft: Pick<TimeLogDraft, "description"> | undefined,
  title: string,
): string {
  const text = draft?.description.trim() ? draft.description : title;
  const lines = text.split(/\r\n|\r|\n/).map((line) => line.trim());
  const [first = "", ...further] = lines.filter(Boolean);
  const items = further.slice(0, MAX_FURTHER_LINES).map((line) => `- ${line.replace(/^[-*•]\s*/, "")}`);
  return [first.slice(0, MAX_FIRST_LINE), ...items].join("\n");
}
