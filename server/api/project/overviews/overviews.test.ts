/*
 * Tests the lists and counts that span all projects: active sessions, inbox, board statistics and
 * release versions. Most tests call the routers on a real server context in a sandbox, with local
 * boards or a test team cloud, and replace single methods where they need silence, a running agent
 * or a fixed turn. The context and both callers are made anew before each test. Several tests ask
 * twice on purpose, because the first request fills the caches that the second one must use or
 * ignore.
 */
import { writeFile } from "node:fs/promises";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { Card } from "../../../../common/records/board.js";
import { defaultConfig } from "../../../../common/records/default-config.js";
import { makeRepo, openSandbox, openTeamCloud, type TeamCloud } from "../../../../test/bench/index.js";
import type { OpenedContext } from "../../../boot/create-server-context.js";
import { createServerContext } from "../../../boot/create-server-context.js";
import { aSession } from "../../../focus/session.fixture.js";
import { activeSessionCards } from "../../../store/board/active-session-cards.js";
import { saveLastBoard } from "../../../store/board/last-board.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { boardRouter } from "../../board/router.js";
import { projectRouter } from "../router.js";
import { sessionDisplayState, showsInActiveSessions } from "./display-state.js";

/**
 * Vitest moves `vi.mock` above the imports, so the object that its factory uses must be hoisted,
 * too. The id is a number, while cards below have 7 or "7" as assignee: both must count as the
 * user's own.
 */
const person = vi.hoisted(() => ({ id: 7, name: "Ann" }));
vi.mock("../../../integrations/teamwork/teamwork-client.js", async (original) => ({
  ...(await original<object>()),
  getMyTeamworkIdentityCached: async () => person,
}));

let ctx: OpenedContext;
let project: ReturnType<typeof projectRouter.createCaller>;
let board: ReturnType<typeof boardRouter.createCaller>;
beforeEach(() => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  project = projectRouter.createCaller(ctx);
  board = boardRouter.createCaller(ctx);
});

/**
 * The extra fields are set in a second step, after the card exists. That is how a test can give a
 * card an assignee or a fixed `createdAt`. Projects are addressed by slug here, for example "shop"
 * for "Shop".
 */
async function addCard(slug: string, title: string, columnId: string, more: Partial<Card> = {}) {
  const board = await ctx.getBoardManager(slug);
  const card = { title, prompt: `Do ${title}`, columnId, isolation: "direct", baseRef: "main" } as const;
  const { id } = await board.createCard(card);
  await board.updateCard(id, more);
  return id;
}

/**
 * Changes the configuration of the context that already exists, so a test must call this before
 * the requests that need the cloud. The token is only in the environment until the test ends. The
 * inbox test expects the machine id "m1" again.
 */
async function useCloud(): Promise<TeamCloud> {
  const cloud = await openTeamCloud();
  ctx.config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http", machineId: "m1" };
  vi.stubEnv("VOXBURY_API_TOKEN", cloud.token);
  onTestFinished(() => void vi.unstubAllEnvs());
  return cloud;
}

describe("the state of a card in the list of active sessions", () => {
  // The columns are: column, session state, open terminal, expected state, whether it is listed.
  // For example, a paused session in the backlog stays "paused" even with an open terminal, and is
  // hidden because neither the terminal nor the column then counts. A running session in the
  // review column becomes "review", because that column outranks the session.
  it.each([
    ["review", null, false, "waiting", true],
    ["review", "running", false, "review", true],
    ["in-progress", "running", true, "running", true],
    ["in-progress", null, false, "running", true],
    ["in-progress", "idle", false, "running", true],
    ["in-progress", "completed", false, "completed", false],
    ["done", "completed", true, "completed", true],
    ["done", "failed", false, "failed", false],
    ["backlog", "paused", true, "paused", false],
    ["backlog", null, true, "review", true],
    ["backlog", null, false, "waiting", false],
  ] as const)(
    "in %s with the session %s, alive %s, is %s; shown: %s",
    (columnId, state, alive, expected, shown) => {
      expect(sessionDisplayState({ columnId, state, alive })).toBe(expected);
      // This gets the expected state instead of the computed one, so a mistake in the first
      // function can't hide one in the second.
      expect(showsInActiveSessions(columnId, alive, expected)).toBe(shown);
    },
  );
});

describe("project.activeSessions", () => {
  it("shows started cards and the user's own ones, oldest first", async () => {
    const { id } = await ctx.registry.add("", "Shop");
    const started = await addCard("shop", "Started", "in-progress");
    // This card has no session and is only listed because its assignee is the user. Its
    // `createdAt` then serves as the start, and "2020" sorts before the other card's start as
    // text.
    const mine = await addCard("shop", "Mine", "review", { primaryAssigneeUserId: "7", createdAt: "2020" });
    await addCard("shop", "Theirs", "review", { primaryAssigneeUserId: 8 });
    // Although it belongs to the user, this card stays hidden: it has no session, no open
    // terminal, and the backlog is neither in progress nor in review.
    await addCard("shop", "Later", "backlog", { primaryAssigneeUserId: 7 });
    const sessions = await ctx.getSessionManager("shop");
    await sessions.create(started, "/");
    await sessions.setState(started, "running");
    const work = { count: 2, kinds: ["shell"], descriptions: ["build"], observedAt: "2020", shellOnly: true };
    await sessions.setBackgroundWork(started, work);
    const rows = await project.activeSessions();
    expect(rows).toMatchObject([
      { kind: "card", projectSlug: id, taskId: mine, state: "waiting", startedAt: "2020", needsInput: false },
      {
        ...{
          projectName: "Shop",
          taskId: started,
          taskTitle: "Started",
          state: "running",
          columnId: "in-progress",
        },
        backgroundWork: { count: 2, descriptions: ["build"], shellOnly: true },
      },
    ]);
    // Without background work the field must be absent, not undefined. `toMatchObject` above
    // wouldn't notice an extra field.
    expect(rows[0]).not.toHaveProperty("backgroundWork");

    // The same interrupted session is shown as "paused" once the context has recovered, and as
    // "running" again while it closes. Both flags are set by hand here, and the order matters
    // because the last step keeps `hasRecovered` set.
    await sessions.markInterrupted(started);
    ctx.hasRecovered = true;
    expect((await project.activeSessions())[1]).toMatchObject({ state: "paused" });
    const inbox = await project.globalInbox();
    expect(inbox.find(({ cardId }) => cardId === started)).toMatchObject({ sessionState: "paused" });
    // A server that stops leaves its agents running, so they mustn't seem to be paused until the next one has started.
    ctx.isClosing = true;
    expect((await project.activeSessions())[1]).toMatchObject({ state: "running" });
  });

  // The functions read `board` when they are called. The table is built before `beforeEach` has
  // assigned it, so passing the caller itself would pass undefined.
  it.each([
    ["deleted", (cardId: string) => board.deleteCard({ slug: "shop", cardId })],
    ["trashed", (cardId: string) => board.trashCard({ slug: "shop", cardId })],
    [
      "moved",
      (cardId: string) => board.moveCards({ sourceSlug: "shop", destSlug: "shelf", cardIds: [cardId] }),
    ],
  ])("no longer shows a card at its old position if it was %s", async (_, takeAway) => {
    await ctx.registry.add("", "Shop");
    await ctx.registry.add("", "Shelf");
    const cardId = await addCard("shop", "A", "review", { primaryAssigneeUserId: 7 });
    const shown = async () => (await project.activeSessions()).map(({ taskId }) => taskId);
    // This first request also puts the card into the cache of last known cards, so the next one
    // would reveal a stale copy.
    expect(await shown()).toEqual([cardId]);
    await takeAway(cardId);
    // The rows of both projects are searched, so a moved card mustn't appear under its old id on
    // the other board either.
    expect(await shown()).not.toContain(cardId);
  });

  it("shows a card that a Focus session works on only as that session", async () => {
    const { id } = await ctx.registry.add("", "Shop");
    const cardId = await addCard("shop", "A", "review", { primaryAssigneeUserId: 7 });
    const times = { createdAt: "2021", updatedAt: "2022" };
    // The first session has a blank name and gets the substitute title. The second is a template
    // and must be dropped although `isRunning` is true for all. The third works outside of all
    // projects, so its row has an empty project id and the folder's name.
    const found = [
      aSession({ ...times, name: " ", cardLink: { projectSlug: "shop", cardId } }),
      aSession({ ...times, id: "f2", isTemplate: true }),
      aSession({
        ...times,
        id: "f3",
        name: "Notes",
        workingProjectDir: "/home/ann/notes",
        lastSpawnedAt: "2019",
      }),
    ];
    vi.spyOn(await ctx.getFocusStore(), "list").mockResolvedValue(found);
    vi.spyOn(await ctx.getFocusManager(), "isRunning").mockReturnValue(true);
    vi.spyOn(await ctx.getFocusWorkspace(), "turnState").mockImplementation((one) =>
      one === "f1" ? "waiting" : "working",
    );
    const shown = { kind: "focus", columnId: "", updatedAt: "2022" };
    // Exactly two rows may remain: the card's own row is gone because the first session is linked
    // to it. "Notes" comes first, because its `lastSpawnedAt` of 2019 is used as the start, before
    // the other's `createdAt` of 2021.
    expect(await project.activeSessions()).toEqual([
      {
        ...{
          ...shown,
          taskId: "f3",
          taskTitle: "Notes",
          state: "running",
          needsInput: false,
          startedAt: "2019",
        },
        ...{ projectSlug: "", projectName: "notes" },
      },
      {
        ...{ ...shown, taskId: "f1", taskTitle: "Untitled session", state: "review", needsInput: true },
        ...{ startedAt: "2021", projectSlug: id, projectName: "Shop" },
      },
    ]);
  });
});

describe("with boards in the team cloud", () => {
  // The key in the cloud must equal the project's slug, hence the lower case. Each board gets one
  // card in review that belongs to the user, such as "Shop1", so it is listed even without a
  // session.
  const cloudProject = async (cloud: TeamCloud, name: string) => {
    const meta = await ctx.registry.add("", name);
    await ctx.registry.updateMeta(meta.id, { cloudSynced: true });
    const row = { title: name, prompt: "", column_id: "review", isolation: "direct", base_ref: "main" };
    cloud.addProject(name.toLowerCase(), {
      cards: [{ id: `${name}1`, ...row, primary_assignee_user_id: 7 }],
    });
    return meta.id;
  };

  it("the overviews wait 5 s for a silent board, and only once", async () => {
    const cloud = await useCloud();
    await cloudProject(cloud, "Silent");
    await cloudProject(cloud, "Other");
    await ctx.registry.add("", "Local");
    await addCard("local", "Local", "in-progress", { primaryAssigneeUserId: 7 });
    const titles = async () => ({
      sessions: (await project.activeSessions()).map(({ taskTitle }) => taskTitle).sort(),
      inbox: (await project.globalInbox()).map(({ cardTitle }) => cardTitle).sort(),
    });
    const all = ["Local", "Other", "Silent"];
    // This fills the caches while all boards still answer. Without it, there would be no last
    // known cards to show for the silent board later.
    expect(await titles()).toEqual({ sessions: all, inbox: all });

    // Only these two functions are faked, so that the time limit can be controlled while the rest
    // of the clock stays real.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const warned = vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => warned.mockRestore());
    const board = await ctx.getBoardManager("silent");
    let answer = (_: Readonly<Card>[]) => {};
    const getCards = vi
      .spyOn(board, "getCards")
      .mockReturnValue(new Promise((resolve) => (answer = resolve)));
    // The shared board was read a moment ago and its cards are still cached. Unless they expire,
    // the request wouldn't ask the board at all.
    activeSessionCards.expire("silent");
    const waiting = project.activeSessions();
    // `boardCards` starts its timer right after it has called `getCards`. If the clock moved on
    // before that, the timer would start too late and the request would hang.
    await vi.waitFor(() => expect(getCards).toHaveBeenCalled());
    await vi.advanceTimersByTimeAsync(5_000);
    expect((await waiting).map(({ taskTitle }) => taskTitle).sort()).toEqual(all);
    // The fake clock stands still here. If these requests waited for the silent board again, they would never return.
    expect(await titles()).toEqual({ sessions: all, inbox: all });
    // The board is remembered as silent, so later requests fail at once and use the last known
    // cards without asking it again.
    expect(getCards).toHaveBeenCalledOnce();
    // The mock must go before the answer arrives. Otherwise the next read would get its empty
    // list, and the card would vanish. The answer also ends the board's silence, which happens in
    // a later callback, so the check is repeated until it passes.
    getCards.mockRestore();
    answer([]);
    await vi.waitFor(async () => expect((await titles()).sessions).toEqual(["Local", "Other", "Silent"]));
  });

  it("the overviews show at once where an agent's hook has moved its card", async () => {
    const cloud = await useCloud();
    await cloudProject(cloud, "Shop");
    const sessions = await ctx.getSessionManager("shop");
    await sessions.create("Shop1", "/");
    await sessions.setState("Shop1", "running");
    // The requests run one after the other. The first notices the changed session and lets the
    // cached cards expire, and the second must then see the new column, too.
    const columns = async () => [
      ...(await project.activeSessions()).map(({ columnId }) => columnId),
      ...(await project.globalInbox()).map(({ columnId }) => columnId),
    ];
    expect(await columns()).toEqual(["review", "review"]);
    // The hook runs in another process. This one can only see the change from the session.
    for (const card of cloud.projects.get("shop")?.cards ?? []) card.column_id = "in-progress";
    // Changes the session's state, which differs from the one noted at the last listing. Without
    // this step the cached column "review" would still be shown.
    await sessions.endTurn("Shop1", "review");
    expect(await columns()).toEqual(["in-progress", "in-progress"]);
  });

  it("working agents are listed even if their board can't be read", async () => {
    const cloud = await useCloud();
    await cloudProject(cloud, "Barn");
    await saveLastBoard("barn", cloud.url, {
      ...{ columns: [], dependencies: [] },
      cards: [{ id: "Barn1", title: "Barn", column_id: "backlog" }],
    });
    const sessions = await ctx.getSessionManager("barn");
    // "Barn1" is in the saved copy of the board, but "new01" is only known from its session.
    for (const cardId of ["Barn1", "new01"]) {
      await sessions.create(cardId, "/");
      await sessions.setState(cardId, "running");
    }
    cloud.replace("GET /api/projects/barn/cards", { status: 403, json: { error: "No" } });
    // No terminal is open yet. "Barn1" is in the backlog and therefore hidden, and "new01" isn't
    // added, so no row is left and the board's error is thrown.
    await expect(project.activeSessions()).rejects.toThrow("No");
    vi.spyOn(ctx.terminalManager, "isAlive").mockReturnValue(true);
    const shown = (await project.activeSessions()).map(({ taskTitle, state }) => [taskTitle, state]);
    // With open terminals both are listed. "new01" gets its id as title and counts as in progress.
    expect(shown.sort()).toEqual([
      ["Barn", "running"],
      ["new01", "running"],
    ]);
  });

  it("one request returns all counts", async () => {
    const cloud = await useCloud();
    const [known, missing] = [await cloudProject(cloud, "Known"), await cloudProject(cloud, "Missing")];
    const { id: local } = await ctx.registry.add("", "Local");
    await addCard("local", "A", "in-progress", { primaryAssigneeName: "Ann" });
    await addCard("local", "B", "done");
    const none = { inProgress: 0, review: 0, total: 0, activeOwners: [] };
    const owner = {
      primaryAssigneeUserId: null,
      primaryAssigneeName: "Ann",
      primaryAssigneeSub: null,
      assignee: null,
    };
    // The total is 1 although the board has two cards, because the one in "done" isn't counted.
    const here = { inProgress: 1, review: 0, total: 1, activeOwners: [owner] };
    // These numbers can't come from the board itself, which has one card. Finding them in the
    // result proves that the summary was used.
    const inCloud = { inProgress: 2, review: 1, total: 5, activeOwners: [owner] };
    const route = "GET /api/cards/summary";

    // An older cloud can't count all boards at once, so each board is read separately.
    const counted = {
      ...none,
      review: 1,
      total: 1,
      activeOwners: [expect.objectContaining({ assignee: null })],
    };
    expect(await project.stats()).toEqual({ [known]: counted, [missing]: counted, [local]: here });

    cloud.replace(route, { json: { projects: { known: inCloud } } });
    // This answers once with an error, and then the route above applies again. The counts arrive
    // only because the request is repeated. "missing" isn't in the answer and gets zeros, not its
    // earlier count.
    cloud.replace(route, { status: 503, json: {}, times: 1 });
    expect(await project.stats()).toEqual({ [known]: inCloud, [missing]: none, [local]: here });
    // Now each attempt fails, so the cloud boards keep their last counts, while the local board is
    // still read.
    cloud.replace(route, { status: 500, json: {} });
    expect(await project.stats()).toEqual({ [known]: inCloud, [missing]: none, [local]: here });
  });
});

it("project.globalInbox lists all cards outside of the trash, and leaves out boards that can't be read", async () => {
  await ctx.registry.add("", "Shop");
  await ctx.registry.add("", "Broken");
  // Invalid JSON makes this one board fail. The others must still be listed without an error.
  await writeFile(getProjectBoardPath("broken"), "{");
  await useCloud();
  const first = await addCard("shop", "First", "done", { assignee: "Ann", teamworkTicketId: 3 });
  await addCard("shop", "Gone", "trash");
  const last = await addCard("shop", "Last", "backlog", { primaryAssigneeName: "Ben" });
  await (await ctx.getSessionManager("shop")).create(first, "/");
  // The array must have exactly these two cards, so the one in the trash is excluded. "Last" was
  // changed later and comes first. Its assignee comes from `primaryAssigneeName`, the other's from
  // `assignee`.
  expect(await project.globalInbox()).toMatchObject([
    {
      cardId: last,
      cardTitle: "Last",
      cardPrompt: "Do Last",
      ...{ assignee: "Ben", assigneeSub: null, teamworkTicketId: null },
      sessionState: null,
      sessionMachineId: null,
    },
    { projectSlug: "shop", projectName: "Shop", cardId: first, assignee: "Ann", teamworkTicketId: 3 },
  ]);
  // The session was created but never started a turn, so it is "idle". The machine's id is only
  // given for a card with a session.
  expect((await project.globalInbox())[1]).toMatchObject({ sessionState: "idle", sessionMachineId: "m1" });
});

// The result is keyed by project id. A folder that doesn't exist and a project without a folder
// both give null, and don't stop the tagged repository from being read.
it("project.releaseVersions returns null for missing folders", async () => {
  const { id } = await ctx.registry.add(await makeRepo({ run: ["tag v1.2.3"] }), "Shop");
  const { id: gone } = await ctx.registry.add("/none/at/all", "Gone");
  const { id: browsed } = await ctx.registry.add("", "Browsed");
  expect(await project.releaseVersions()).toEqual({ [id]: "v1.2.3", [gone]: null, [browsed]: null });
});
