import { join } from "node:path";
import type { TimeLogDraft, TimeLogged } from "../../../common/records/session.js";
import { readStateFile, UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import { entrySince, readCardTimes, timeAfter } from "../../store/sessions/card-times.js";

/** The time that an agent worked on a card that it created and ran itself. */
export interface AgentRunRecord {
  /** When the work began. The id of its time entry is made from this, so it also identifies the record. */
  startedAt: string;
  /** When the agent continued. Missing in its first run, and while it isn't running. */
  resumedAt?: string;
  endedAt?: string;
  /** The total of the runs that have ended. */
  workedMs?: number;
  agent?: string;
  timeLogDraft?: TimeLogDraft;
  timeLogged?: TimeLogged;
}

/** By project slug, then by card id. */
type AgentRuns = Record<string, Record<string, AgentRunRecord>>;

const runsPath = () => join(getDataDir(), "agent-runs.json");

export async function readAgentRun(slug: string, cardId: string): Promise<AgentRunRecord | null> {
  return runOf((await readStateFile<AgentRuns>(runsPath())).value, slug, cardId);
}

/** Records that an agent starts to work on a card. Continues the card's last record if its time isn't logged yet. */
export async function beginAgentRun(
  slug: string,
  cardId: string,
  now: Date,
  agent?: string,
): Promise<AgentRunRecord> {
  const time = now.toISOString();
  const fresh: AgentRunRecord = { startedAt: time, ...(agent && { agent }) };
  const times = await readCardTimes(slug, cardId);
  const startedRun = await changeRun(slug, cardId, (run) => {
    if (!run) return fresh;
    if (!run.endedAt) return run;
    if (run.timeLogged || entrySince(times, run.startedAt)) return fresh;
    const { endedAt: _, ...rest } = run;
    return { ...rest, resumedAt: time, ...(agent && { agent }) };
  });
  return startedRun ?? fresh;
}

/**
 * Records that the agent has stopped working, and saves what it wrote about its work. Null if the card has no record.
 */
export function endAgentRun(
  slug: string,
  cardId: string,
  now: Date,
  draft?: Pick<TimeLogDraft, "description" | "tagIds">,
): Promise<AgentRunRecord | null> {
  const time = now.toISOString();
  return changeRun(slug, cardId, (run) => {
    if (!run) return null;
    const { resumedAt: _, ...rest } = run;
    const workedMs = agentRunWorkedMs(run, now);
    return {
      ...rest,
      workedMs,
      endedAt: time,
      ...(draft && { timeLogDraft: { ...draft, updatedAt: time } }),
    };
  });
}

/**
 * Marks the agent's time as logged. If the agent has worked since the entry was made, only that time stays unlogged.
 * `loggedMs` is how long it had worked when the entry was made.
 */
export async function markAgentRunLogged(
  slug: string,
  cardId: string,
  logged: TimeLogged,
  loggedMs?: number,
): Promise<void> {
  const startedAt = timeAfter(logged);
  await changeRun(slug, cardId, (run) => {
    // If the entry is for earlier work, the time in the current record stays unlogged.
    if (!run || run.startedAt >= startedAt) return run;
    const inEntryMs = loggedMs ?? agentRunWorkedMs(run, new Date(logged.at));
    const workedMs = agentRunWorkedMs(run, new Date(startedAt)) - inEntryMs;
    const { resumedAt: _, timeLogged: __, ...rest } = run;
    if (run.endedAt && workedMs <= 0) return { ...rest, timeLogged: logged };
    return { ...rest, startedAt, workedMs };
  });
}

/** Saves the record for a card that was moved from another board, because the card has a new id here. */
export async function keepAgentRun(slug: string, cardId: string, run: AgentRunRecord): Promise<void> {
  await changeRun(slug, cardId, () => run);
}

/** Corrects all runs after the computer's clock has jumped by `ms`, because nobody worked in that time. */
export async function correctAgentRuns(ms: number, now: number): Promise<void> {
  const stood = (run: AgentRunRecord): AgentRunRecord => {
    const { resumedAt, workedMs = 0, ...rest } = run;
    if (run.endedAt) return run;
    const passedMs = now - Date.parse(resumedAt ?? run.startedAt);
    if (passedMs >= 0) return { ...run, workedMs: workedMs - Math.min(ms, passedMs) };
    // If the run began while the clock was ahead, move its start back. Otherwise an entry that is made now would seem
    // older than the run.
    return { ...rest, startedAt: new Date(now - workedMs - passedMs + ms).toISOString() };
  };
  await updateJsonFile<AgentRuns>(runsPath(), (runs) => {
    if (!runs) return UNCHANGED;
    const projects = Object.entries(runs).map(([slug, cards]) => {
      const runsOfCards = Object.entries(cards).map(([cardId, run]) => [cardId, stood(run)] as const);
      return [slug, Object.fromEntries(runsOfCards)] as const;
    });
    return Object.fromEntries(projects);
  });
}

export function agentRunWorkedMs(run: AgentRunRecord, now: Date): number {
  const { workedMs = 0, endedAt, resumedAt, startedAt } = run;
  if (endedAt) return workedMs;
  return workedMs + Math.max(0, now.getTime() - Date.parse(resumedAt ?? startedAt));
}

async function changeRun(
  slug: string,
  cardId: string,
  change: (run: AgentRunRecord | null) => AgentRunRecord | null,
): Promise<AgentRunRecord | null> {
  const state = await updateJsonFile<AgentRuns>(runsPath(), (runs) => {
    const current = runOf(runs, slug, cardId);
    const next = change(current);
    if (!next || next === current) return UNCHANGED;
    return { ...runs, [slug]: { ...(runs && Object.hasOwn(runs, slug) && runs[slug]), [cardId]: next } };
  });
  return runOf(state.value, slug, cardId);
}

function runOf(runs: AgentRuns | null, slug: string, cardId: string): AgentRunRecord | null {
  const ofProject = runs && Object.hasOwn(runs, slug) ? runs[slug] : undefined;
  return (ofProject && Object.hasOwn(ofProject, cardId) && ofProject[cardId]) || null;
}
