/*
 * Runs a project service for tests that keeps its tasks, lists, comments and time entries in
 * memory. The routes of both interfaces work on one shared state, so a task created through the
 * old one can be read or completed through v3, each with its own field names. Before a route
 * answers, a check looks at the login and the remaining requests, and may refuse. Tests prepare
 * and inspect the state through the returned object.
 */
import type { CloudReply, CloudRequest } from "./cloud-http.js";
import { openService, type Service } from "./service.js";

export interface TeamworkTaskState {
  id: number;
  title: string;
  description: string;
  tasklistId: number;
  assignees: number[];
  stageId: number | null;
  isComplete: boolean;
  createdOn?: string;
}

/**
 * The project service, with both versions of its interface. It has two users, whose API keys are the keys of `people`.
 */
export interface TeamworkService extends Service {
  people: Map<string, { id: number; first: string; last: string }>;
  /**
   * The key has to be the task's own id, because routes look tasks up by key but send the id. Ids
   * of new tasks come from the size of the map, so deleting a task can make a later one overwrite
   * another.
   */
  tasks: Map<number, TeamworkTaskState>;
  /** Time entries exactly as they were sent. */
  entries: Record<string, unknown>[];
  comments: { taskId: number; body: string }[];
  tasklists: { id: number; name: string }[];
  /** When none are left, requests are refused until the time that the response names. */
  requestsLeft: number;
  /**
   * Read at the moment when the requests run out. A later change doesn't move the end of a pause
   * that has begun.
   */
  quotaPauseSeconds: number;
}

export const TEAMWORK_PROJECT = 900;
export const TEAMWORK_WORKFLOW = 30;
const STAGES = ["Backlog", "Doing", "Shipped"].map((name, index) => ({
  id: 31 + index,
  name,
  displayOrder: index,
  color: "#888888",
}));

export async function openTeamwork(): Promise<TeamworkService> {
  const state: Omit<TeamworkService, keyof Service> = {
    people: new Map([
      ["ada-key", { id: 1, first: "Ada", last: "Byron" }],
      ["bob-key", { id: 2, first: "Bob", last: "Moore" }],
    ]),
    tasks: new Map(),
    entries: [],
    comments: [],
    tasklists: [{ id: 50, name: "Sprint" }],
    requestsLeft: Number.POSITIVE_INFINITY,
    quotaPauseSeconds: 1,
  };
  let freeAt = 0;
  const v3 = "/projects/api/v3";
  // Basic authentication carries "key:password" in base64, and the part before the colon is the
  // API key. The password is ignored. Without the header no person is found, and the request is
  // refused.
  const personOf = ({ headers }: CloudRequest) => {
    const login = Buffer.from(headers.authorization?.replace("Basic ", "") ?? "", "base64").toString();
    return state.people.get(login.split(":")[0] ?? "");
  };
  const people = () =>
    [...state.people.values()].map(({ id, first, last }) => ({
      id: String(id),
      "first-name": first,
      "last-name": last,
      "email-address": `${first.toLowerCase()}@example.test`,
    }));
  // Looks the task up and lets the callback change it or describe it. The id has to be a plain
  // number by now: "700.json" would become NaN and give a 404, which is why some callers cut off
  // the ending.
  const ofTask = (id: string | undefined, answer: (task: TeamworkTaskState) => unknown): CloudReply => {
    const task = state.tasks.get(Number(id));
    return task ? { json: answer(task) } : { status: 404, json: { MESSAGE: "No such task" } };
  };
  const complete = (id: string | undefined) =>
    ofTask(id, (task) => {
      task.isComplete = true;
      return { STATUS: "OK" };
    });
  const log = ({ body }: CloudRequest) => {
    const { timelog, timelogOptions } = Object(body);
    state.entries.push(timelog);
    // An entry for a project may have no taskId. Then no task is found, and the entry is still
    // recorded.
    const task = state.tasks.get(Number(timelog.taskId));
    if (task && timelogOptions?.markTaskComplete) task.isComplete = true;
    // The entry was pushed before, so the first one gets id 1. listEntries computes the same id
    // from the position, so entries must keep their order and none may be removed.
    return { status: 201, json: { timelog: { id: state.entries.length, userId: timelog.userId } } };
  };

  const listEntries = (isThere: (entry: Record<string, unknown>) => boolean): CloudReply => {
    const timelogs = state.entries.flatMap((entry, at) => {
      const { description, userId, date, time, hours, minutes } = entry;
      // An entry without a time counts as midnight, and the given time is taken as UTC.
      const timeLogged = `${date}T${time ?? "00:00:00"}Z`;
      const all = Number(hours) * 60 + Number(minutes);
      // Filtering happens here and not before the loop, because the id comes from the position
      // among all entries. If only the first and third match, their ids are 1 and 3. For 1 hour
      // and 30 minutes, the answer has 90 minutes.
      return isThere(entry) ? [{ id: at + 1, description, userId, timeLogged, minutes: all }] : [];
    });
    return { json: { timelogs } };
  };

  const service = await openService(
    [
      [
        "GET /me.json",
        (request) => ({ json: { person: people().find(({ id }) => Number(id) === personOf(request)?.id) } }),
      ],
      [
        "GET /projects.json",
        () => ({
          json: { projects: [{ id: String(TEAMWORK_PROJECT), name: "Shop", company: { name: "Acme" } }] },
        }),
      ],
      ["GET /projects/*/tasklists.json", () => ({ json: { tasklists: state.tasklists } })],
      [
        "POST /projects/*/tasklists.json",
        ({ body }) => {
          // The list that exists from the start has id 50, so the first new one gets 51.
          const id = 50 + state.tasklists.length;
          state.tasklists.push({ id, name: Object(body)["todo-list"].name });
          return { status: 201, json: { TASKLISTID: String(id) } };
        },
      ],
      ["GET /projects/*/people.json", () => ({ json: { people: people() } })],
      ["GET /people.json", () => ({ json: { people: people() } })],
      [
        "GET /tasks.json",
        ({ query }) => ({
          json: {
            "todo-items": [...state.tasks.values()]
              .filter(({ title }) => title.includes(query.searchTerm ?? ""))
              .map(({ id, title }) => ({ id, content: title, "project-name": "Shop" })),
          },
        }),
      ],
      [
        "GET /tasklists/*/tasks.json",
        (_, list) => ({
          json: {
            "todo-items": [...state.tasks.values()]
              .filter(({ tasklistId }) => tasklistId === Number(list))
              .map(({ id, title, isComplete, createdOn }) => ({
                id: String(id),
                content: title,
                completed: isComplete,
                "created-on": createdOn,
              })),
          },
        }),
      ],
      [
        "POST /tasklists/*/tasks.json",
        ({ body }, list) => {
          const item = Object(body)["todo-item"];
          const id = 700 + state.tasks.size;
          state.tasks.set(id, {
            id,
            title: item.content,
            description: item.description ?? "",
            tasklistId: Number(list),
            assignees: idsIn(item["responsible-party-id"]),
            stageId: null,
            isComplete: false,
            createdOn: new Date().toISOString(),
          });
          return { status: 201, json: { id: String(id) } };
        },
      ],
      [
        "PUT /tasks/*",
        ({ body }, id) =>
          ofTask(id?.replace(".json", ""), (task) => {
            // Replaces all assignees. A missing or empty value leaves the task without any.
            task.assignees = idsIn(Object(body)["todo-item"]["responsible-party-id"]);
            return { STATUS: "OK" };
          }),
      ],
      ["GET /tasks/*/comments.json", () => ({ json: { comments: [] } })],
      ["PUT /tasks/*/complete.json", (_, id) => complete(id)],
      [
        "POST /tasks/*/comments.json",
        ({ body }, id) => {
          state.comments.push({ taskId: Number(id), body: Object(body).comment.body });
          return { status: 201, json: {} };
        },
      ],
      [`PUT ${v3}/tasks/*/complete.json`, (_, id) => complete(id)],
      [`POST ${v3}/tasks/*/time.json`, log],
      [`POST ${v3}/projects/*/time.json`, log],
      [`GET ${v3}/tasks/*/time.json`, (_, id) => listEntries(({ taskId }) => taskId === Number(id))],
      [`GET ${v3}/projects/*/time.json`, (_, id) => listEntries(({ projectId }) => projectId === Number(id))],
      [
        `GET ${v3}/tasklists/*/tasks.json`,
        ({ query }, list) => {
          // Pages count from 1, so page 2 with size 50 starts at position 50. A page past the end
          // is empty.
          const size = Number(query.pageSize ?? 50);
          const from = (Number(query.page ?? 1) - 1) * size;
          // Completed tasks are dropped before the page is cut, so completing one moves the later
          // tasks forward.
          const open = [...state.tasks.values()].filter(
            ({ tasklistId, isComplete }) => tasklistId === Number(list) && !isComplete,
          );
          const tasks = open.slice(from, from + size).map(({ id, title: name }) => ({ id, name }));
          return { json: { tasks } };
        },
      ],
      [
        `GET ${v3}/tasks/*`,
        (_, id) =>
          ofTask(id?.replace(".json", ""), (task) => ({
            task: {
              id: task.id,
              name: task.title,
              description: task.description,
              projectId: TEAMWORK_PROJECT,
              assigneeUserIds: task.assignees,
              workflowId: TEAMWORK_WORKFLOW,
            },
            included: {
              users: Object.fromEntries(
                [...state.people.values()].map(({ id, first, last }) => [
                  id,
                  { firstName: first, lastName: last },
                ]),
              ),
            },
          })),
      ],
      [`GET ${v3}/projects/*/workflows.json`, () => ({ json: { workflows: [{ id: TEAMWORK_WORKFLOW }] } })],
      [`GET ${v3}/workflows/*/stages.json`, () => ({ json: { stages: STAGES } })],
      [
        `POST ${v3}/workflows/*/stages/*/tasks.json`,
        ({ body }, _workflow, stage) =>
          ofTask(String(Object(body).taskIds[0]), (task) => {
            // Only the first of the sent taskIds is moved.
            task.stageId = Number(stage);
            return {};
          }),
      ],
    ],
    (request) => {
      // Comes before the count, so a request with an unknown key doesn't use up the quota.
      if (!personOf(request)) return { status: 401, json: { MESSAGE: "Who are you?" } };
      state.requestsLeft -= 1;
      // True only for the first request over the limit, so further refused ones don't prolong the
      // pause. With requestsLeft at 2, two requests pass and the third starts it. Rounding up to
      // whole seconds can make the pause up to a second longer than asked. By default the count is
      // infinite and stays so when 1 is subtracted.
      if (state.requestsLeft === -1) freeAt = Math.ceil(Date.now() / 1000) + state.quotaPauseSeconds;
      if (state.requestsLeft >= 0) return null;
      if (Date.now() >= freeAt * 1000) {
        // After the pause there is no limit any more, until a test sets a new one.
        state.requestsLeft = Number.POSITIVE_INFINITY;
        return null;
      }
      return { status: 429, json: {}, headers: { "x-rate-limit-reset": String(freeAt) } };
    },
  );
  // Returns the state object itself and not a copy, because the routes and the check read from it.
  // Otherwise a test that sets requestsLeft would have no effect.
  return Object.assign(state, service);
}

/**
 * Reads ids separated by commas: "1,2" gives 1 and 2. Empty parts are dropped first, since Number
 * would turn them into 0.
 */
function idsIn(text: unknown): number[] {
  return String(text ?? "")
    .split(",")
    .filter(Boolean)
    .map(Number);
}
