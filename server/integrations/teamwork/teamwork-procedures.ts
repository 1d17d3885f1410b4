/*
 * Answers requests about Teamwork projects, tasklists, tasks and people by calling its API and
 * turning the responses into small records. Most calls run inside `withSite`, which looks up the
 * connected site, does the work and turns whatever that throws into an `RpcError`. Ticket details
 * and comments start from `connectedSite` instead and let other errors through, while unreadable
 * assignees are reported as null. Lists pass through `rowsOf` and `withId`, so a malformed row
 * drops out without failing the whole list. Nothing is kept here between calls.
 */
import { isObject, textOf } from "../../../common/json.js";
import { outsideHtml } from "../../../common/outside/html.js";
import { outsideLine } from "../../../common/outside/words.js";
import { NoAnswerError } from "../../lib/ask-service.js";
import { errorMessage } from "../../lib/log.js";
import { refusalWords, withAdvice } from "../../lib/refusal-words.js";
import { appendSentence, RpcError } from "../../lib/rpc-error.js";
import { type CreatedTask, createTeamworkTask, type NewTeamworkTask } from "./create-task.js";
import type {
  TeamworkAssignee,
  TeamworkMember,
  TeamworkProject,
  TeamworkStage,
  TeamworkTask,
  TeamworkTasklist,
  TeamworkTicket,
  TeamworkTicketDetail,
} from "./records.js";
import { listWorkflowStages } from "./task-changes.js";
import {
  askTeamwork,
  fullName,
  getTeamworkConfig,
  myTeamworkPersonId,
  parsePersonId,
  postTeamwork,
  readTeamwork,
  type TeamworkSite,
} from "./teamwork-client.js";

async function connectedSite(): Promise<TeamworkSite> {
  const site = await getTeamworkConfig();
  if (!site) throw new RpcError("PRECONDITION_FAILED", "Teamwork not configured");
  return site;
}

/** Runs a task that needs a connected site. `otherwise` is the error message if the failure has none. */
async function withSite<T>(otherwise: string, task: (site: TeamworkSite) => Promise<T>): Promise<T> {
  // Stays outside the `try`, so that a missing connection keeps its PRECONDITION_FAILED code.
  // Inside, the `catch` would turn it into an INTERNAL_SERVER_ERROR.
  const site = await connectedSite();
  try {
    // The `await` matters: if the bare promise were returned, a rejection would bypass the
    // `catch`.
    return await task(site);
  } catch (error) {
    // An `RpcError` thrown by the task is wrapped again too, so only its message survives, not its
    // code.
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || otherwise);
  }
}

type Row = Record<string, unknown>;

/** Returns the rows of a list in a response. Empty if there is no such list. */
function rowsOf(answer: unknown, name: string): Row[] {
  const rows = isObject(answer) ? answer[name] : undefined;
  // Entries that aren't objects are dropped here, so the `read` functions can access fields
  // without checking.
  return Array.isArray(rows) ? rows.filter(isObject) : [];
}

/** Leaves out rows without an id, because they can't be chosen. */
function withId<T>(rows: readonly Row[], read: (row: Row) => T): (T & { id: number })[] {
  return rows.flatMap((row) => {
    const id = parsePersonId(row.id);
    // `id` comes after the spread, so the parsed number wins over an `id` that `read` might
    // return.
    return id === null ? [] : [{ ...read(row), id }];
  });
}

/** Returns the people that a task is assigned to. Null if they can't be read. The caller must not change them then. */
export async function getTaskAssignees({ taskId }: { taskId: number }): Promise<TeamworkAssignee[] | null> {
  const site = await getTeamworkConfig();
  if (!site) return null;
  try {
    // `include=users` brings the names along, so one request answers for both the ids and the
    // people behind them.
    const answer = await readTeamwork(site, `projects/api/v3/tasks/${taskId}.json?include=users`);
    const { task, included } = isObject(answer) ? answer : {};
    const ids = isObject(task) ? task.assigneeUserIds : null;
    // Null means "unknown", while an empty list would mean that nobody is assigned. A caller that
    // writes the list back would remove people if the two were mixed up.
    if (!Array.isArray(ids)) return null;
    const users = isObject(included) && isObject(included.users) ? included.users : {};
    return ids.flatMap((value) => {
      const id = parsePersonId(value);
      if (id === null) return [];
      const user = users[String(id)];
      // An assignee is kept even without a usable name: id 5 without a user record becomes "User
      // 5".
      return { id, name: (isObject(user) && fullName(user, "firstName", "lastName")) || `User ${id}` };
    });
  } catch {
    return null;
  }
}

/** Searches the user's own tasks, or all tasks if Teamwork doesn't say who the user is. */
export function searchTickets({ query }: { query: string }): Promise<TeamworkTicket[]> {
  return withSite("Failed to search tickets", async (site) => {
    const me = await myTeamworkPersonId(site);
    const search = new URLSearchParams({ searchTerm: query, pageSize: "20" });
    // Without this parameter the same search covers everybody's tasks.
    if (me !== null) search.set("responsible-party-ids", String(me));
    const answer = await readTeamwork(site, `tasks.json?${search}`);
    return withId(rowsOf(answer, "todo-items"), (row) => ({
      title: outsideLine(textOf(row.content)),
      project: textOf(row["project-name"]),
    }));
  });
}

export async function getTicketDetail({ ticketId }: { ticketId: number }): Promise<TeamworkTicketDetail> {
  // Doesn't use `withSite`, so an error from `readTeamwork` reaches the caller with its own type
  // and message.
  const site = await connectedSite();
  const answer = await readTeamwork(site, `projects/api/v3/tasks/${ticketId}.json`);
  const task = isObject(answer) && isObject(answer.task) ? answer.task : {};
  return {
    id: parsePersonId(task.id) ?? ticketId,
    title: outsideLine(textOf(task.name)),
    description: outsideHtml(textOf(task.description)),
  };
}

export function listProjects(): Promise<TeamworkProject[]> {
  return withSite("Failed to list projects", async (site) => {
    // Teamwork does the sorting, and `withId` keeps the order of the rows.
    const answer = await readTeamwork(site, "projects.json?status=active&pageSize=200&orderBy=name");
    return withId(rowsOf(answer, "projects"), ({ name, company }) => ({
      name: textOf(name),
      company: (isObject(company) && textOf(company.name)) || null,
    }));
  });
}

interface InProject {
  projectId: number;
}

/**
 * Wraps no errors itself. Both callers run it inside their own `withSite`, each with its own
 * fallback message.
 */
async function readTasklists(site: TeamworkSite, projectId: number): Promise<TeamworkTasklist[]> {
  const answer = await readTeamwork(site, `projects/${projectId}/tasklists.json`);
  return withId(rowsOf(answer, "tasklists"), ({ name }) => ({ name: textOf(name) }));
}

export function listTasklists({ projectId }: InProject): Promise<TeamworkTasklist[]> {
  return withSite("Failed to list tasklists", (site) => readTasklists(site, projectId));
}

export function listTasksInTasklist({ tasklistId }: { tasklistId: number }): Promise<TeamworkTask[]> {
  return withSite("Failed to list tasks", async (site) => {
    const query = "pageSize=200&filter=active&includeCompletedTasks=false";
    const answer = await readTeamwork(site, `tasklists/${tasklistId}/tasks.json?${query}`);
    // Checks each row again, although the query already asks for active tasks. One sign of
    // completion in either field is enough to leave a task out; a row with neither field stays.
    const open = rowsOf(answer, "todo-items").filter(
      ({ completed, status }) => completed !== true && status !== "completed" && status !== "deleted",
    );
    return withId(open, ({ content }) => ({ title: outsideLine(textOf(content)) }));
  });
}

const INBOX = "Inbox";

export function ensureInboxTasklist({
  projectId,
}: InProject): Promise<TeamworkTasklist & { created: boolean }> {
  return withSite("Failed to ensure Inbox tasklist", async (site) => {
    const lists = await readTasklists(site, projectId);
    // Ignores case and surrounding spaces, so an existing " inbox " is reused and no second list
    // is created. If several match, the first one wins.
    const inbox = lists.find(({ name }) => name.trim().toLowerCase() === INBOX.toLowerCase());
    if (inbox) return { ...inbox, created: false };
    const list = { name: INBOX, description: "Tasks created from Plenara" };
    const answer = await postTeamwork(site, `projects/${projectId}/tasklists.json`, { "todo-list": list });
    // Accepts either spelling of the field in the response.
    const id = parsePersonId(answer.TASKLISTID ?? answer.tasklistId);
    // Also catches an id of 0. The list may exist by now, so the message sends the user to look
    // for it; on another try, the search above finds it by name.
    if (!id)
      throw new Error("Teamwork did not say which tasklist it created. Look for it there, then try again.");
    return { id, name: INBOX, created: true };
  });
}

export function listProjectStages({ projectId }: InProject): Promise<TeamworkStage[]> {
  return withSite("Failed to list workflow stages", async (site) => {
    const answer = await readTeamwork(site, `projects/api/v3/projects/${projectId}/workflows.json`);
    // Only the first workflow counts. `?.` lets a project without workflows get through to the
    // null check below.
    const workflowId = parsePersonId(rowsOf(answer, "workflows")[0]?.id);
    if (workflowId === null) return [];
    const stages = await listWorkflowStages(site, workflowId);
    // Sorts the array from `listWorkflowStages` in place. `displayOrder` is used only for this and
    // isn't returned.
    return stages
      .sort((a, b) => a.displayOrder - b.displayOrder)
      .map(({ id: stageId, name, color }) => ({ workflowId, stageId, name, color }));
  });
}

async function readPeople(site: TeamworkSite, path: string): Promise<TeamworkMember[]> {
  return withId(rowsOf(await readTeamwork(site, path), "people"), (person) => ({
    name: fullName(person),
    email: textOf(person["email-address"]) || null,
  }));
}

export function listProjectUsers({ projectId }: InProject): Promise<TeamworkMember[]> {
  return withSite("Failed to list project members", (site) =>
    readPeople(site, `projects/${projectId}/people.json`),
  );
}

export function listUsers(): Promise<TeamworkMember[]> {
  return withSite("Failed to list users", (site) =>
    readPeople(site, "people.json?pageSize=200&orderBy=name"),
  );
}

/** Creates a task. Without `assigneeUserIds`, it is assigned to the user. */
export function createTask(task: NewTeamworkTask): Promise<CreatedTask> {
  return withSite("Failed to create Teamwork task", async (site) => {
    // Asks who the user is only if no list was given. An empty list counts as given, so it is
    // passed on as it is. If the user isn't known, the task goes on without assignees.
    const me = task.assigneeUserIds ? null : await myTeamworkPersonId(site);
    const people = me === null ? task : { ...task, assigneeUserIds: [me] };
    return createTeamworkTask(site, people, {
      onStageFailure: (id) => `createTask: stage-move to ${task.stageId} failed for new task ${id}`,
    });
  });
}

/**
 * Tells two failures apart: no answer at all becomes BAD_GATEWAY, and an answer that refuses the
 * comment becomes BAD_REQUEST with Teamwork's status and words.
 */
export async function postTaskComment({
  ticketId,
  body,
  notify,
}: {
  ticketId: number;
  body: string;
  notify: boolean;
}): Promise<{ ok: true }> {
  const site = await connectedSite();
  // `content-type` is a field of the comment here, not a request header.
  const comment = { body, "content-type": "TEXT", notify: notify ? "all" : "" };
  const path = `tasks/${ticketId}/comments.json`;
  const { ok, status, text } = await askTeamwork(site, path, { method: "POST", json: { comment } }).catch(
    (error: unknown) => {
      if (!(error instanceof NoAnswerError)) throw error;
      const failure = new RpcError("BAD_GATEWAY", `Could not reach Teamwork: ${error.message}`);
      // Sending a comment twice would post it twice. If the request may have arrived, the message
      // therefore asks the user to look first.
      throw error.mayHaveArrived
        ? appendSentence(failure, "Check whether the comment is there before you send it again.")
        : failure;
    },
  );
  if (ok) return { ok };
  const refusal = `Failed to post comment: ${status} ${refusalWords(text)}`;
  throw new RpcError("BAD_REQUEST", withAdvice(refusal, "Teamwork", status));
}
