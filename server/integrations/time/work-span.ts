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
  /** "card": we no longer know who worked on the card. */
  from: "session" | "agent run" | "card";
  entryId: string;
  startedAt: string;
  endedAt: string;
  /** The part that isn't logged yet. */
  seconds: number;
  /** The part that is too much for one entry. */
  beyondMs: number;
  /** All the time that was measured, to see later whether the span has grown. */
  clockMs: number;
  /** How far the card's own clock has run. Undefined if the card can't be read. */
  cardMs: number | undefined;
  /** How far the card's clock has run on a colleague's machine since this machine stopped working on the card. */
  elsewhereMs: number;
  /** How far the card's clock had run when the span began, and when that was. */
  beganMs: number;
  since: string | null;
  /**
   * The entry that was made before this span. The span then isn't logged automatically, but the user is told about it.
   */
  loggedBefore: NonNullable<CardTimes["logged"]> | null;
  draft: TimeLogDraft | undefined;
  /** Which agent worked. Only set for an agent that recorded its own run. */
  agent?: string | undefined;
}

/** Everything that says who worked on a card, and what was logged. */
export interface KnownWork {
  session: Readonly<SessionRecord> | null;
  run: AgentRunRecord | null;
  times: CardTimes;
}

/** Less time than this after an entry isn't work, because completing a card takes a while after its time is logged. */
export const LEAST_FURTHER_MS = 5 * 60_000;

/**
 * Returns the time of the card's session, or else of the agent that ran the card itself, or else of the card's clock.
 */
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
  // If an older version recorded the last entry, we don't know how much was worked since, so count nothing.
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

/** Returns when the card's unlogged time began. Null if that isn't known. */
export function openSince(cardId: string, { session, times }: KnownSession): string | null {
  const start = startOf({ session, times });
  return start && (entryOf(cardId, start, session?.timeLogged, times)?.at ?? start);
}

/**
 * Returns how far the card's clock had run when this machine's open time began. The time before that is already logged,
 * or isn't this machine's work.
 */
export function spanBeganMs({ session, times }: Pick<KnownWork, "session" | "times">): number {
  const { since, throughMs = 0 } = times;
  return since ? throughMs : Math.max(session?.cardTimeMsAtStart ?? 0, throughMs);
}

/**
 * Returns how far the card's clock has run for this machine. If this machine has stopped working on the card, the time
 * after that is a colleague's.
 */
function ownClockMs(
  card: TimedCard,
  { session, times: { rest } }: Pick<KnownWork, "session" | "times">,
  now: number,
): number {
  const clockMs = cardWorkedMs(card, 0, now);
  // An agent that is started on a card in progress doesn't move the card, so its output shows that work continues here.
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

/**
 * Returns the id for the entry. Time from another board keeps its id from there, because an entry may already have been
 * sent with it.
 */
const nameOf = (cardId: string, since: string, { named }: CardTimes) =>
  named?.since === since ? named.entryId : timeLogEntryId(cardId, since);

/** Returns the entry that was made for the time since `start`, if there is one. */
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
  // If the time began while the clock was ahead, calculate its start from the worked time.
  const isAhead = Date.parse(since) > end.getTime();
  const startedAt = isAhead ? new Date(end.getTime() - spanMs).toISOString() : since;
  const seconds = loggableSeconds(workedMs, end.getTime() - Date.parse(startedAt));
  return { startedAt, endedAt: end.toISOString(), seconds, beyondMs: Math.max(0, workedMs - MAX_SPAN_MS) };
}

const MAX_FIRST_LINE = 120;
const MAX_FURTHER_LINES = 5;

/** Returns the text of an entry: the result in one line, then a list. */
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
