import { isObject, parseJson } from "../../../common/json.js";
import { NoAnswerError } from "../../lib/ask-service.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { untilAborted } from "../card-work.js";
import { ENTRY_UNSURE } from "./entry-unsure.js";
import { changeTask, setTeamworkTaskAssignees } from "./task-changes.js";
import {
  askTeamwork,
  getTeamworkConfig,
  myTeamworkPersonId,
  parsePersonId,
  readTeamwork,
  type TeamworkSite,
} from "./teamwork-client.js";

export interface TimelogInput {
  /** The task that the time belongs to, else the project. */
  ticketId?: number | undefined;
  projectId?: number | undefined;
  hours: number;
  minutes: number;
  description: string;
  /** YYYY-MM-DD or YYYYMMDD, with a start time both in UTC. */
  date: string;
  startTime?: string | undefined;
  isBillable: boolean;
  tagIds?: number[] | undefined;
  markTaskComplete: boolean;
}

export interface LoggedToTeamwork {
  ok: true;
  timeEntryId: number | null;
}

/** The service takes the same entry twice, so nobody may send it again without having looked. */
const MAY_BE_THERE = "Teamwork did not answer, so the entry may be there already";

export async function postTeamworkTimelog(
  input: TimelogInput,
  signal?: AbortSignal,
): Promise<LoggedToTeamwork> {
  const site = await getTeamworkConfig();
  if (!site) throw new RpcError("PRECONDITION_FAILED", "Teamwork not configured");
  const { ticketId } = input;
  if (!ticketId && !input.projectId) {
    throw new RpcError("BAD_REQUEST", "Must provide ticketId or projectId");
  }
  const [me, task] = await Promise.all([
    myTeamworkPersonId(site, signal),
    ticketId ? readTask(site, ticketId, signal).catch(() => null) : null,
  ]);
  if (me === null) logWarning("teamwork", "logTime: could not resolve /me — author may render as Unknown");
  // The board may belong to another project by now than when the task was made.
  const projectId = parsePersonId(task?.projectId) ?? input.projectId;
  const isCompleting = Boolean(ticketId) && input.markTaskComplete;
  const json = {
    timelog: timelogOf(input, { me, projectId }),
    ...(isCompleting && { timelogOptions: { markTaskComplete: true } }),
  };
  const place = ticketId ? `tasks/${ticketId}` : `projects/${projectId}`;
  const entry = await send(site, `projects/api/v3/${place}/time.json`, json, signal);
  const timeEntryId = parsePersonId(entry.id);
  const who = `userId=${entry.userId ?? "?"} me=${me ?? "?"}`;
  log("teamwork", `logTime ok: entryId=${timeEntryId} ${who} markComplete=${isCompleting}`);
  if (ticketId && isCompleting && me !== null) {
    // The entry is there, and its caller has to note that before this process ends.
    await Promise.race([addCompleter(site, ticketId, me), untilAborted(signal)]);
  }
  return { ok: true, timeEntryId };
}

function timelogOf(
  input: TimelogInput,
  { me, projectId }: { me: number | null; projectId: number | undefined },
) {
  const { ticketId, hours, minutes, description, date, startTime, isBillable, tagIds } = input;
  return {
    description,
    minutes,
    hours,
    date: date.replace(/^(\d{4})(\d{2})(\d{2})$/, "$1-$2-$3"),
    isBillable,
    isUtc: true,
    ...(startTime && { time: /^\d{2}:\d{2}$/.test(startTime) ? `${startTime}:00` : startTime }),
    ...(me !== null && { userId: me }),
    ...(ticketId && { taskId: ticketId }),
    ...(projectId && { projectId }),
    ...(tagIds?.length && { tagIds }),
  };
}

async function send(
  site: TeamworkSite,
  path: string,
  json: unknown,
  signal: AbortSignal | undefined,
): Promise<Record<string, unknown>> {
  const answer = await askTeamwork(site, path, { method: "POST", json, signal }).catch((error: unknown) => {
    if (!(error instanceof NoAnswerError)) throw error;
    if (error.mayHaveArrived) throw new RpcError("BAD_REQUEST", MAY_BE_THERE, { type: ENTRY_UNSURE });
    throw new RpcError("BAD_REQUEST", `Could not reach Teamwork: ${error.message}`);
  });
  const { ok, status, text } = answer;
  if (!ok) {
    logWarning("teamwork", `logTime failed: ${status} body=${text.slice(0, 500)}`);
    throw new RpcError("BAD_REQUEST", `Failed to log time: ${status} ${text.slice(0, 300)}`.trim());
  }
  const body = parseJson(text);
  if (!isObject(body)) return {};
  const timelog = isObject(body.timelog) ? body.timelog : {};
  return { ...timelog, id: timelog.id ?? body.id ?? body.timeLogId };
}

/** Whoever completes a task is one of its people. */
async function addCompleter(site: TeamworkSite, taskId: number, me: number): Promise<void> {
  try {
    await changeTask(taskId, async () => {
      const ids = (await readTask(site, taskId)).assigneeUserIds;
      // Without a list nobody knows whom this would take off the task.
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
