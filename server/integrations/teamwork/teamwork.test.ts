/*
 * Runs the Teamwork integration against a local service from the test bench. Each test starts with
 * a new sandbox, a new service and a saved connection to it. The tests call the integration's
 * functions and then look at what the service holds in `tasks` and `entries`. To provoke failures
 * they swap the response of a route with `replace`, whose return value puts the route back.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, openTeamwork, steerAgent, type TeamworkService } from "../../../test/bench/index.js";
import { updateConfig } from "../../store/config.js";
import { configure, disconnect, isConfigured } from "./connection.js";
import { estimateHumanTime } from "./estimate-human-time.js";
import { postTeamworkTimelog } from "./log-time.js";
import { syncCardToTeamwork, teamworkTaskDescription } from "./mirror-card.js";
import { quotaPauseMs } from "./teamwork-client.js";
import {
  createTask,
  ensureInboxTasklist,
  listProjects,
  listTasksInTasklist,
  postTaskComment,
  searchTickets,
} from "./teamwork-procedures.js";

let teamwork: TeamworkService;
let agentDir: string;
beforeEach(async () => {
  agentDir = openSandbox({ apply: true }).agentDir;
  teamwork = await openTeamwork();
  // The slash at the end is deliberate: the task link expected below has only one slash after the
  // host.
  await configure({ siteUrl: `${teamwork.url}/`, apiKey: "ada-key" });
});

/**
 * `workersUrl` is null, so the task description has no link and is exactly the prompt, "Build".
 */
const card = {
  ...{ workersUrl: null, slug: "shop", cardId: "abcde", cardTitle: "Homepage", cardPrompt: "Build" },
  ...{ tasklistId: 50, workflowId: 30, stageId: 31 },
};
/**
 * 700 is the id that the service gives to the first task created, so this entry belongs to the
 * task that `beforeEach` creates below. Date and time are in the short form; the service should
 * receive "2026-03-10" and "09:30:00".
 */
const entry = {
  ...{ ticketId: 700, hours: 1, minutes: 5, description: "Built", date: "20260310", startTime: "09:30" },
  ...{ isBillable: true, markTaskComplete: true },
};

describe("the site", () => {
  it("gets https by default, and may not use http", async () => {
    await configure({ siteUrl: "acme.example.test/", apiKey: "k" });
    expect(await isConfigured()).toEqual({ configured: true, siteUrl: "https://acme.example.test" });
    await expect(configure({ siteUrl: "http://acme.example.test", apiKey: "k" })).rejects.toThrow("https://");
    await disconnect();
    expect(await isConfigured()).toEqual({ configured: false, siteUrl: "" });
  });
});

describe("a task", () => {
  it("is created in its stage, with a due date and people", async () => {
    const task = await syncCardToTeamwork({ ...card, assigneeUserIds: [1, 2] });
    expect(task).toEqual({ id: 700, url: `${teamwork.url}/#/tasks/700` });
    expect(teamwork.tasks.get(700)).toMatchObject({ stageId: 31, assignees: [1, 2], description: "Build" });
  });

  // Both responses report success but are empty. The caller needs the new id, so a missing one has
  // to be an error. Project 900 has no Inbox yet, otherwise the second call would never send its
  // POST.
  it("fails if Teamwork returns no id, as does a new tasklist", async () => {
    teamwork.replace("POST /tasklists/*/tasks.json", { json: {} });
    teamwork.replace("POST /projects/*/tasklists.json", { json: {} });
    await expect(createTask({ tasklistId: 50, title: "A" })).rejects.toThrow("which task it created");
    await expect(ensureInboxTasklist({ projectId: 900 })).rejects.toThrow("which tasklist it created");
  });

  it.each([{ drop: true }, { status: 502 }, { text: "<html>" }])(
    "is created once if its response gets lost after %j",
    async (reply) => {
      await syncCardToTeamwork(card);
      // Gives the first task a creation time of its own. The next one comes from the same card,
      // and the expected 701 shows that the earlier task must not be taken for it.
      teamwork.tasks.set(700, { ...teamwork.tasks.get(700), createdOn: "2026-01-05T09:00:00Z" } as never);
      // With `isDone`, the service creates the task although its response is lost or unusable. The
      // sync has to find that task and return it.
      const comeBack = teamwork.replace("POST /tasklists/*/tasks.json", { ...reply, isDone: true });
      expect(await syncCardToTeamwork(card)).toMatchObject({ id: 701 });
      comeBack();
      // This time the task isn't created. With 701 deleted, only the older 700 is left, and the
      // sync must fail instead of returning it.
      teamwork.replace("POST /tasklists/*/tasks.json", reply);
      teamwork.tasks.delete(701);
      await expect(syncCardToTeamwork(card)).rejects.toThrow("Teamwork");
    },
  );

  it("waits until Teamwork accepts requests again, if it is one of many", async () => {
    teamwork.requestsLeft = 0;
    await expect(syncCardToTeamwork(card)).rejects.toThrow("429");
    // The id is 700, the first one, so the attempt refused with 429 created nothing.
    expect(await syncCardToTeamwork({ ...card, waitsForQuota: true })).toMatchObject({ id: 700 });
  });

  // The clock stands at 990,000 ms, which is second 990. "1000" is ten seconds ahead and gives
  // 10,000 ms, and "990" is now and gives 0. A second that has passed, one too far ahead and a
  // missing value all give the full minute.
  it.each<[string | null, number]>([
    ["1000", 10_000],
    ["990", 0],
    ["989", 60_000],
    ["99999", 60_000],
    [null, 60_000],
  ])("waits a minute at most if requests are accepted again at %s", (second, pause) => {
    expect(quotaPauseMs(second, 990_000)).toBe(pause);
  });

  it("links to its card, and shortens the prompt", () => {
    const text = teamworkTaskDescription({
      ...card,
      workersUrl: "https://c.test/",
      cardPrompt: "x".repeat(1_600),
    });
    // The skipped items are the blank lines between link, prompt and note. Of the 1,600
    // characters, 1,500 remain.
    const [link, , prompt, , note] = text.split("\n");
    expect(link).toBe("View in Plenara: https://c.test/open/shop/abcde");
    expect(prompt).toHaveLength(1_500);
    expect(note).toBe("[... truncated, see Plenara for full prompt]");
  });
});

describe("time on a task", () => {
  beforeEach(() => syncCardToTeamwork({ ...card, assigneeUserIds: [5] }));

  it("belongs to the key's current owner, who joins the task's people, and to the task's own project", async () => {
    // Project 901 is wrong on purpose. The entry is expected under 900, the project that the task
    // is in.
    await postTeamworkTimelog({ ...entry, projectId: 901 });
    // Changes only the key. The next entry must belong to user 2, so the owner of the earlier key
    // may not be remembered for it.
    await updateConfig((config) => {
      config.teamworkApiKey = "bob-key";
    });
    expect(await postTeamworkTimelog(entry)).toEqual({ ok: true, timeEntryId: 2 });
    expect(teamwork.entries).toMatchObject([
      { userId: 1, date: "2026-03-10", time: "09:30:00", taskId: 700, projectId: 900 },
      { userId: 2 },
    ]);
    // The key's owners are added after person 5, who was assigned before and must stay.
    expect(teamwork.tasks.get(700)?.assignees).toEqual([5, 1, 2]);
  });

  it("removes nobody from a task whose people aren't known", async () => {
    // The response has no `assigneeUserIds`, so the people are unknown, not absent. The service
    // still holds person 5, and the entry must not overwrite that.
    teamwork.replace("GET /projects/api/v3/tasks/*", { json: { task: { id: 700 } } });
    await postTeamworkTimelog(entry);
    expect(teamwork.tasks.get(700)?.assignees).toEqual([5]);
  });

  it.each([
    [{ status: 500, text: "Out" }, true, /^Failed to log time: 500 Out$/],
    [{ drop: true }, true, /^Could not reach Teamwork: /],
    [{ drop: true }, false, /^Teamwork did not answer, so the entry may be there already$/],
  ])("explains a failure after %j, and whether the entry may exist", async (reply, canLook, message) => {
    const route = "/projects/api/v3/tasks/*/time.json";
    teamwork.replace(`POST ${route}`, reply);
    // Without this the integration can look up the task's entries after the failure and see that
    // none was added. If the lookup fails too, the message has to leave open whether the entry
    // exists.
    if (!canLook) teamwork.replace(`GET ${route}`, { status: 503 });
    const refusal = { code: "BAD_REQUEST", message: expect.stringMatching(message) };
    await expect(postTeamworkTimelog(entry)).rejects.toMatchObject(refusal);
  });
});

it("estimates how long a person would have needed, even without the agent's answer", async () => {
  const work = { title: "Homepage", prompt: "Build it", claudeMinutes: 10 };
  const answer = 'Sure: {"hours": 50, "minutes": 61.2, "reasoning": "Much"}';
  steerAgent(agentDir, { printAnswers: [{ match: "Title: Homepage", answer }] });
  // The JSON is picked out of the surrounding text, and its numbers are limited: 50 hours become
  // 40, and 61.2 minutes become 59.
  expect(await estimateHumanTime(work)).toEqual({ hours: 40, minutes: 59, reasoning: "Much" });
  steerAgent(agentDir, { printAnswers: [{ answer: "No idea." }] });
  // Without a usable answer the estimate is five times the agent's own time: 10 minutes give 50.
  expect(await estimateHumanTime(work)).toMatchObject({ hours: 0, minutes: 50 });
});

describe.each([
  [
    "the key is refused",
    { status: 401, json: {} },
    /401.* Check it in Settings → Connections → Integrations\.$/,
  ],
  [
    "a network wants a sign-in",
    { text: "<html>Airport Wi-Fi</html>" },
    /^Could not reach Teamwork: another page/,
  ],
])("while %s", (_, reply, sentence) => {
  it.each<[string, () => Promise<unknown>]>([
    ["a search", () => searchTickets({ query: "login" })],
    ["the projects", () => listProjects()],
    ["the tasks of a list", () => listTasksInTasklist({ tasklistId: 50 })],
    ["a comment", () => postTaskComment({ ticketId: 700, body: "Done", notify: true })],
    ["a new task", () => createTask({ tasklistId: 50, title: "A" })],
  ])("never takes the response to %s for success or an empty list", async (_name, ask) => {
    // Replaces all routes, but only after `beforeEach` has connected, so the failure hits the call
    // under test and not the setup.
    teamwork.replace("* /**", reply);
    await expect(ask()).rejects.toThrow(sentence);
  });
});
