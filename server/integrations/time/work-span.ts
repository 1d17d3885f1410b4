import type { Card } from "../../../common/records/board.js";
import type { SessionRecord, TimeLogDraft } from "../../../common/records/session.js";
import { cardWorkedMs, loggableSeconds, timeLogSpanStart } from "../../../common/time/card-time.js";
import { sessionTimeStart, timeLogEntryId } from "../../../common/time/time-log.js";
import { type AgentRunRecord, agentRunWorkedMs } from "./agent-runs.js";

/** Time that was worked on a card and that nobody has logged yet. */
export interface WorkSpan {
  from: "session" | "agent run";
  entryId: string;
  startedAt: string;
  endedAt: string;
  seconds: number;
  draft: TimeLogDraft | undefined;
  /** When the span itself says who worked. */
  agent?: string | undefined;
}

type TimedCard = Pick<Card, "id" | "totalTimeMs" | "inProgressSince">;

/** The span of the card's own session, else of the agent that worked on the card by itself; null without any. */
export function workSpanOf(
  card: TimedCard,
  session: Readonly<SessionRecord> | null,
  run: AgentRunRecord | null,
  now: Date,
): WorkSpan | null {
  const span = session?.startedAt ? sessionSpan(card, session, now) : run && agentRunSpan(card.id, run, now);
  return span && span.seconds > 0 ? span : null;
}

function sessionSpan(card: TimedCard, session: Readonly<SessionRecord>, now: Date): WorkSpan | null {
  const entryId = timeLogEntryId(card.id, sessionTimeStart(session));
  if (session.timeLogged?.entryId === entryId) return null;
  const startedAt = timeLogSpanStart(sessionTimeStart(session), now.getTime());
  const workedMs = cardWorkedMs(card, session.cardTimeMsAtStart, now.getTime());
  return { from: "session", entryId, draft: session.timeLogDraft, ...spanUntil(now, startedAt, workedMs) };
}

function agentRunSpan(cardId: string, run: AgentRunRecord, now: Date): WorkSpan | null {
  const entryId = timeLogEntryId(cardId, run.startedAt);
  if (run.timeLogged?.entryId === entryId) return null;
  const end = run.endedAt ? new Date(run.endedAt) : now;
  const startedAt = timeLogSpanStart(run.startedAt, end.getTime());
  const { timeLogDraft: draft, agent } = run;
  return {
    from: "agent run",
    entryId,
    draft,
    agent,
    ...spanUntil(end, startedAt, agentRunWorkedMs(run, end)),
  };
}

function spanUntil(end: Date, startedAt: string, workedMs: number) {
  const seconds = loggableSeconds(workedMs, end.getTime() - Date.parse(startedAt));
  return { startedAt, endedAt: end.toISOString(), seconds };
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
