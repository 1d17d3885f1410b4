/*
 * Talks to Clockify's HTTP API and makes sure that an entry whose response got lost isn't reported
 * as simply failed. All requests go through one function, which checks the response against a
 * schema and sorts failures by whether the request may have arrived. Logging first asks for the
 * user, then lists equal entries, announces the entry to the caller, and only then sends it. If
 * the outcome is unclear, the same list is read again, and an equal entry that wasn't there before
 * counts as the new one.
 */
import { z } from "zod";
import { parseJson } from "../../../common/json.js";
import type { ListedEntry, Sending } from "../../../common/time/time-log.js";
import { askService, NoAnswerError } from "../../lib/ask-service.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { refusalWords, withAdvice } from "../../lib/refusal-words.js";
import { findOrFail } from "./lost-entry.js";

const LIMIT_MS = 10_000;
/** How long to wait for the list of existing entries. Short, because the user is waiting for the new entry. */
const CHECK_LIMIT_MS = 5_000;

const userSchema = z.looseObject({
  id: z.string(),
  name: z.string().nullish(),
  email: z.string().nullish(),
  activeWorkspace: z.string().nullish(),
});
const projectSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  clientName: z.string().nullish(),
  archived: z.boolean().optional(),
});
const entrySchema = z.looseObject({ id: z.string() });
/**
 * A null or missing end is accepted, so one such entry doesn't make the whole list unreadable. It
 * simply equals no sought entry.
 */
const listedEntrySchema = entrySchema.extend({
  description: z.string().nullish(),
  timeInterval: z.looseObject({ start: z.string(), end: z.string().nullish() }),
});

export type ClockifyUser = z.infer<typeof userSchema>;
export type ClockifyProject = z.infer<typeof projectSchema>;

export interface ClockifyEntry {
  /** YYYY-MM-DD, in local time. */
  date: string;
  hours: number;
  minutes: number;
  /** HH:MM, in local time. */
  startTime?: string | undefined;
  /** The exact start, because the page may be in another time zone than this computer. */
  startedAt?: string | undefined;
  description: string;
  billable: boolean;
}

/**
 * The status decides what logToClockify does next. From 1 to 499, Clockify has refused the entry
 * for certain. With 0, or from 500, the entry may exist and is searched for.
 */
export class ClockifyRefusal extends Error {
  constructor(
    message: string,
    /** 0 if no readable response came, although the request may have arrived. */
    readonly status: number,
    readonly isPending = false,
  ) {
    super(message);
  }
}

/**
 * Sends a GET without "json" and a POST with it. Returns only data that fits the schema, and
 * throws otherwise.
 */
async function ask<T>(
  schema: z.ZodType<T>,
  apiKey: string,
  path: string,
  json?: unknown,
  limitMs = LIMIT_MS,
): Promise<T> {
  const base = process.env.PLENARA_CLOCKIFY_API_URL || ENDPOINTS.clockify;
  const method = json === undefined ? "GET" : "POST";
  const headers = { "x-api-key": apiKey, "content-type": "application/json" };
  const { ok, status, text } = await askService(`${base}${path}`, {
    method,
    headers,
    json,
    limitMs,
  }).catch((error: unknown) => {
    if (!(error instanceof NoAnswerError)) throw error;
    const reason = `Could not reach Clockify: ${error.message}`;
    // A request that can't have arrived becomes a plain Error. That way logToClockify doesn't
    // search for an entry that can't exist.
    throw error.mayHaveArrived ? new ClockifyRefusal(reason, 0, error.isPending) : new Error(reason);
  });
  if (!ok) {
    const reason = refusalWords(text);
    const refusal = `Clockify answered ${status}${reason && `: ${reason}`}`;
    throw new ClockifyRefusal(withAdvice(refusal, "Clockify", status), status);
  }
  const answer = schema.safeParse(parseJson(text));
  // The status is 0 although Clockify answered with success: an unreadable answer to a POST may
  // still mean that the entry was created.
  if (!answer.success) throw new ClockifyRefusal("Clockify's answer could not be read", 0);
  return answer.data;
}

export function clockifyUser(apiKey: string, limitMs?: number): Promise<ClockifyUser> {
  return ask(userSchema, apiKey, "/user", undefined, limitMs);
}

export async function clockifyProjects(apiKey: string, workspaceId: string): Promise<ClockifyProject[]> {
  const path = `/workspaces/${encodeURIComponent(workspaceId)}/projects?page-size=200&archived=false`;
  const projects = await ask(z.array(projectSchema), apiKey, path);
  return projects.filter(({ archived }) => archived !== true);
}

export interface LoggedToClockify {
  id: string;
  start: string;
  end: string;
  workspaceId: string;
}

export async function logToClockify(input: {
  apiKey: string;
  workspaceId?: string | undefined;
  projectId?: string | undefined;
  entry: ClockifyEntry;
  onSend?: Sending["onSend"];
}): Promise<LoggedToClockify> {
  const { apiKey, projectId, entry, onSend } = input;
  // The user is needed even if a workspace is given, because the path for entries contains the
  // user's id.
  const user = await clockifyUser(apiKey);
  const workspaceId = input.workspaceId?.trim() || user.activeWorkspace;
  if (!workspaceId) {
    throw new Error(
      "Clockify returned no active workspace for this key. Set a workspace in Settings → Connections → Integrations.",
    );
  }
  const { start, end } = toInterval(entry);
  const path = `/workspaces/${encodeURIComponent(workspaceId)}/user/${encodeURIComponent(user.id)}/time-entries`;
  const { billable, description } = entry;
  const body = { start, end, billable, description, ...(projectId && { projectId }), type: "REGULAR" };
  const days = `start=${encodeURIComponent(start)}&end=${encodeURIComponent(end)}`;
  const like: ListedEntry = {
    tracker: "clockify",
    path: `${path}?${days}&page-size=200`,
    description,
    minutes: minutesOf(entry),
    startedAt: start,
  };
  // Equal entries from before are noted so that a later search doesn't take one of them for the
  // new entry. If the list can't be read, the entry is sent anyway, without "before".
  const before = await equalEntries(apiKey, like).catch(() => []);
  const sought = { ...like, ...(before.length > 0 && { before }) };
  // This is awaited before the POST, so the caller knows what to search for even if the response
  // never comes. If it throws, nothing is sent.
  await onSend?.(sought);
  const id = await ask(entrySchema, apiKey, path, body).then(
    (created) => created.id,
    (error: unknown) => {
      if (!(error instanceof ClockifyRefusal) || (error.status > 0 && error.status < 500)) throw error;
      const answer = { tracker: "Clockify", reason: error.message, code: "INTERNAL_SERVER_ERROR" } as const;
      const { isPending, status } = error;
      return findOrFail({ ...answer, entry: sought, isPending, hasAnswered: status > 0 }, (lost) =>
        findClockifyEntry(apiKey, lost),
      );
    },
  );
  return { id, start, end, workspaceId };
}

/**
 * Returns the id of the entry that Clockify has created for the user. Ignores equal entries that existed before. Null
 * if there is none.
 */
export async function findClockifyEntry(apiKey: string, sought: ListedEntry): Promise<string | null> {
  const equal = await equalEntries(apiKey, sought);
  return equal.find((id) => !sought.before?.includes(id)) ?? null;
}

async function equalEntries(apiKey: string, sought: ListedEntry): Promise<string[]> {
  // Without a start this is NaN, which equals nothing, so no entry is found. Times are compared as
  // numbers, so two spellings of the same moment are equal.
  const start = Date.parse(sought.startedAt ?? "");
  const end = start + sought.minutes * 60_000;
  const entries = await ask(z.array(listedEntrySchema), apiKey, sought.path, undefined, CHECK_LIMIT_MS);
  const equal = entries.filter(
    ({ description, timeInterval }) =>
      (description ?? "").trim() === sought.description.trim() &&
      Date.parse(timeInterval.start) === start &&
      Date.parse(timeInterval.end ?? "") === end,
  );
  return equal.map(({ id }) => id);
}

const MORNING = 9;

/** Returns the start and end of an entry. Without a time it starts in the morning, without a date now. */
export function toInterval(
  entry: Pick<ClockifyEntry, "date" | "startTime" | "startedAt" | "hours" | "minutes">,
  now: Date = new Date(),
): { start: string; end: string } {
  // For example, "2026-03-05" without a time and with 10 minutes gives 09:00 to 09:10 in local
  // time. A "startedAt" takes precedence over both date and time.
  const [year, month, day] = numbersOf(entry.date, "-", 3) ?? [];
  const [hour = MORNING, minute = 0] = numbersOf(entry.startTime ?? "", ":", 2) ?? [];
  const hasDay = year !== undefined && month !== undefined && day !== undefined;
  const local = hasDay ? new Date(year, month - 1, day, hour, minute) : now;
  const start = entry.startedAt ? new Date(entry.startedAt) : local;
  return { start: withoutMs(start), end: withoutMs(new Date(start.getTime() + minutesOf(entry) * 60_000)) };
}

function minutesOf({ hours, minutes }: Pick<ClockifyEntry, "hours" | "minutes">): number {
  // 1.5 hours and 10 minutes give 100. A negative sum gives 0, so an entry can't end before it
  // starts.
  return Math.max(0, Math.round(hours * 60 + minutes));
}

/**
 * Null if there are too few parts or one isn't all digits, so the caller's defaults apply. Further
 * parts are ignored: "09:30:15" with a count of 2 gives 9 and 30.
 */
function numbersOf(text: string, between: string, count: number): number[] | null {
  const parts = text.split(between).slice(0, count);
  return parts.length === count && parts.every((part) => /^\d+$/.test(part.trim()))
    ? parts.map(Number)
    : null;
}

/**
 * Cuts off the fraction instead of rounding. Start and end are whole minutes apart and lose the
 * same fraction, so the length stays right.
 */
function withoutMs(date: Date): string {
  return date.toISOString().replace(/\.\d+Z$/, "Z");
}
