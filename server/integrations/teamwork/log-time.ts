import { isObject, parseJson, textOf } from "../../../common/json.js";
import type { ListedEntry, Sending } from "../../../common/time/time-log.js";
import { NoAnswerError, type ServiceAnswer } from "../../lib/ask-service.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { refusalWords, withAdvice } from "../../lib/refusal-words.js";
import { RpcError } from "../../lib/rpc-error.js";
import { untilAborted } from "../card-work.js";
import { findOrFail, type LostAnswer } from "../time/lost-entry.js";
import { changeTask, setTeamworkTaskAssignees } from "./task-changes.js";
import {
  askTeamwork,
  getTeamworkConfig,
  myTeamworkPersonId,
  parsePersonId,
  readableAnswer,
  readTeamwork,
  type TeamworkSite,
} from "./teamwork-client.js";

export interface TimelogInput {
  /** The task that the time belongs to. Without one, it belongs to the project. */
  ticketId?: number | undefined;
  projectId?: number | undefined;
  hours: number;
  minutes: number;
  description: string;
  /** YYYY-MM-DD or YYYYMMDD. If there is a start time, both are in UTC. */
  date: string;
  startTime?: string | undefined;
  isBillable: boolean;
  tagIds?: number[] | undefined;
  markTaskComplete: boolean;
}

/** How long to wait for the list of existing entries. Short, because the user is waiting for the new entry. */
const CHECK_LIMIT_MS = 5_000;

export interface LoggedToTeamwork {
  ok: true;
  timeEntryId: number | null;
}

export async function postTeamworkTimelog(
  input: TimelogInput,
  sending: Sending = {},
): Promise<LoggedToTeamwork> {
  const { signal } = sending;
  const site = await getTeamworkConfig();
  if (!site) throw new RpcError("PRECONDITION_FAILED", "Teamwork not configured");
  const { ticketId } = input;
  if (!ticketId && !input.projectId) {
    throw new RpcError("BAD_REQUEST", "Must provide ticketId or projectId");
  }
  const path = `projects/api/v3/${ticketId ? `tasks/${ticketId}` : `projects/${input.projectId}`}/time.json`;
  const [me, task, before] = await Promise.all([
    myTeamworkPersonId(site, signal),
    ticketId ? readTask(site, ticketId, signal).catch(() => null) : null,
    equalTimelogs(site, soughtEntry(path, input), signal).catch(() => []),
  ]);
  if (me === null) logWarning("teamwork", "logTime: could not resolve /me — author may render as Unknown");
  // Prefer the task's own project, because the board may have been linked to another one since the task was created.
  const projectId = parsePersonId(task?.projectId) ?? input.projectId;
  const isCompleting = Boolean(ticketId) && input.markTaskComplete;
  const json = {
    timelog: timelogOf(input, { me, projectId }),
    ...(isCompleting && { timelogOptions: { markTaskComplete: true } }),
  };
  const sought = { ...soughtEntry(path, input), ...(before.length > 0 && { before }) };
  const entry = await send(site, { path, json, sought }, sending);
  const timeEntryId = parsePersonId(entry.id);
  const who = `userId=${entry.userId ?? "?"} me=${me ?? "?"}`;
  log("teamwork", `logTime ok: entryId=${timeEntryId} ${who} markComplete=${isCompleting}`);
  if (ticketId && isCompleting && me !== null) {
    // Don't wait if this process is about to end. The entry has been saved, and the caller must note that first.
    await Promise.race([addCompleter(site, ticketId, me), untilAborted(signal)]);
  }
  return { ok: true, timeEntryId };
}

function timelogOf(
  input: TimelogInput,
  { me, projectId }: { me: number | null; projectId: number | undefined },
) {
  const { ticketId, hours, minutes, description, startTime, isBillable, tagIds } = input;
  return {
    description,
    minutes,
    hours,
    date: dayOf(input),
    isBillable,
    isUtc: true,
    ...(startTime && { time: clockOf(startTime) }),
    ...(me !== null && { userId: me }),
    ...(ticketId && { taskId: ticketId }),
    ...(projectId && { projectId }),
    ...(tagIds?.length && { tagIds }),
  };
}

const dayOf = ({ date }: TimelogInput) => date.replace(/^(\d{4})(\d{2})(\d{2})$/, "$1-$2-$3");
const clockOf = (time: string) => (/^\d{2}:\d{2}$/.test(time) ? `${time}:00` : time);

/** Describes the entry as Teamwork lists it, so that we can find it there if the response gets lost. */
function soughtEntry(path: string, input: TimelogInput): ListedEntry {
  const { hours, minutes, description } = input;
  const day = dayOf(input);
  const days = `startDate=${day}&endDate=${day}`;
  return {
    tracker: "teamwork",
    path: `${path}?${days}&pageSize=250`,
    description,
    minutes: Math.round(hours * 60 + minutes),
    ...(input.startTime && { startedAt: `${day}T${clockOf(input.startTime)}Z` }),
  };
}

/**
 * Returns the id of the entry that Teamwork has created for the user. Ignores equal entries that were there before.
 * Null if there is none.
 */
export async function findTimelog(
  site: TeamworkSite,
  sought: ListedEntry,
  signal?: AbortSignal,
): Promise<string | null> {
  const equal = await equalTimelogs(site, sought, signal);
  return equal.find((id) => !sought.before?.includes(id)) ?? null;
}

async function equalTimelogs(
  site: TeamworkSite,
  sought: ListedEntry,
  signal: AbortSignal | undefined,
): Promise<string[]> {
  const [me, answer] = await Promise.all([
    myTeamworkPersonId(site, signal),
    askTeamwork(site, sought.path, { limitMs: CHECK_LIMIT_MS, signal }),
  ]);
  // The task was deleted, and its time entries with it, so there are none.
  if (answer.status === 404) return [];
  if (!answer.ok) throw new Error(`Teamwork API error: ${answer.status}`);
  const entries = readableAnswer(answer.text).timelogs;
  if (!Array.isArray(entries)) throw new Error("Teamwork did not list its entries");
  const isThen = (time: unknown) => {
    const at = Date.parse(textOf(time));
    return !sought.startedAt || Number.isNaN(at) || at === Date.parse(sought.startedAt);
  };
  return entries
    .filter(isObject)
    .filter(
      ({ description, minutes, userId, timeLogged }) =>
        textOf(description).trim() === sought.description.trim() &&
        minutes === sought.minutes &&
        (me === null || parsePersonId(userId) === me) &&
        isThen(timeLogged),
    )
    .map(({ id }) => String(id));
}

async function send(
  site: TeamworkSite,
  { path, json, sought }: { path: string; json: unknown; sought: ListedEntry },
  { signal, onSend }: Sending,
): Promise<Record<string, unknown>> {
  const lookForIt = async (reason: string, known: Pick<LostAnswer, "hasAnswered" | "isPending"> = {}) => {
    const answer = { tracker: "Teamwork", reason, code: "BAD_REQUEST", entry: sought, ...known } as const;
    return { id: await findOrFail(answer, (entry) => findTimelog(site, entry, signal)) };
  };
  await onSend?.(sought);
  let answer: ServiceAnswer;
  try {
    answer = await askTeamwork(site, path, { method: "POST", json, signal });
  } catch (error) {
    if (!(error instanceof NoAnswerError)) throw error;
    const reason = `Could not reach Teamwork: ${error.message}`;
    if (error.mayHaveArrived) return lookForIt(reason, error);
    throw new RpcError("BAD_REQUEST", reason);
  }
  const { ok, status, text } = answer;
  if (!ok) {
    logWarning("teamwork", `logTime failed: ${status} body=${text.slice(0, 500)}`);
    const reason = `Failed to log time: ${status} ${refusalWords(text)}`.trim();
    if (status >= 500) return lookForIt(reason, { hasAnswered: true });
    throw new RpcError("BAD_REQUEST", withAdvice(reason, "Teamwork", status));
  }
  const body = parseJson(text);
  if (!isObject(body)) return lookForIt("Teamwork's answer could not be read");
  const timelog = isObject(body.timelog) ? body.timelog : {};
  return { ...timelog, id: timelog.id ?? body.id ?? body.timeLogId };
}

/** Adds the user to the people of a task that they completed. */
async function addCompleter(site: TeamworkSite, taskId: number, me: number): Promise<void> {
  try {
    await changeTask(taskId, async () => {
      const ids = (await readTask(site, taskId)).assigneeUserIds;
      // Without the current list, this change could remove people from the task.
      if (!Array.isArray(ids)) return;
      const people = ids.map(parsePersonId).filter((id) => id !== null);
      if (people.length !== ids.length || people.includes(me)) return;
      await setTeamworkTaskAssignees({ taskId, assigneeUserIds: [...people, me] });
      log("teamwork", `added completer ${me} as assignee on task ${taskId}`);
    });
  } catch (error) {
    const what = `could not add completer as assignee for task ${taskId}`;
    logWarning("teamwork", `${what}: ${errorMessage(error)}`);
  }
}

async function readTask(
  site: TeamworkSite,
  taskId: number,
  signal?: AbortSignal,
): Promise<Record<string, unknown>> {
  const answer = await readTeamwork(site, `projects/api/v3/tasks/${taskId}.json`, { signal });
  return isObject(answer) && isObject(answer.task) ? answer.task : {};
}
