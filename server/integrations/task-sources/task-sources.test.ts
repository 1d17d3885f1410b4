import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  answerTool,
  git,
  makeRepo,
  openSandbox,
  openTeamwork,
  type Sandbox,
  steerAgent,
  toolCalls,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { updateConfig } from "../../store/config.js";
import { clearLostEnhancements } from "./enhance-cards.js";
import { getTask } from "./get-task.js";
import { importState, linkedCardsOf } from "./import-state.js";
import { listIssues } from "./list-issues.js";

/**
 * The tests add their project as "Shop" and then address it by this slug, so the two have to stay
 * in step.
 */
const slug = "shop";
let sandbox: Sandbox;
let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>;
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  const on = { enabled: true };
  // An import is rejected while its integration is off, so both are on from the start. The
  // Teamwork test replaces this setting.
  ctx = createServerContext({ ...defaultConfig(), integrations: { github: on, gitlab: on } });
  app = createAppCaller(ctx);
  answerTool(sandbox, { tool: "gh", args: ["--version"] }, { tool: "glab", args: ["--version"] });
});

/**
 * The end is left out: range(1, 101) gives the 100 numbers from 1 to 100.
 */
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);

describe("GitLab", () => {
  // GitLab's API takes the whole project path as one segment, so its slashes are percent-encoded.
  const project = "projects/acme%2Fweb%2Fshop/issues";
  const page = (path: string, rows: object[]) =>
    answerTool(sandbox, { tool: "glab", args: ["api", path], stdout: JSON.stringify(rows) });
  const web_url = "https://gitlab.com/acme/web/shop/-/issues/7";

  it("lists more issues than fit on a page", async () => {
    const rows = (from: number, to: number) => range(from, to).map((iid) => ({ iid, title: "T", web_url }));
    // The pages hold 100, 100 and 50 issues. All 250 turn up only if the listing goes on after
    // each full page.
    for (const [index, numbers] of [rows(1, 101), rows(101, 201), rows(201, 251)].entries()) {
      page(`${project}?state=opened&per_page=100&page=${index + 1}`, numbers);
    }
    expect((await listIssues("gitlab", "acme/web/shop")).tasks).toHaveLength(250);
  });

  it("returns all that people wrote about an issue, and nothing else", async () => {
    const note = (body: string, system = false) => ({ body, system, author: { username: "ann" } });
    // One system note and 119 written ones make 120. The first page gets the system note and N0 to
    // N98, the second N99 to N118, so the test covers both the filter and the paging.
    const notes = [
      note("changed the description", true),
      ...range(0, 119).map((number) => note(`N${number}`)),
    ];
    page(`${project}/7/notes?sort=asc&per_page=100&page=1`, notes.slice(0, 100));
    page(`${project}/7/notes?sort=asc&per_page=100&page=2`, notes.slice(100));
    const issue = {
      iid: 7,
      title: "T",
      description: "![a](https://x.test/a)",
      web_url,
      updated_at: "2026-01-01",
    };
    answerTool(sandbox, { tool: "glab", args: ["issue", "view"], stdout: JSON.stringify(issue) });
    const task = await getTask("gitlab", "acme/web/shop", "7");
    expect(task?.comments?.map(({ body }) => body)).toEqual(range(0, 119).map((number) => `N${number}`));
    expect(task).toMatchObject({
      updatedAt: "2026-01-01",
      images: [{ url: "https://x.test/a", filename: "image-0.png" }],
    });
    // A command-line tool would take this id for an option instead of an issue number, so it must
    // not yield a task.
    expect(await getTask("gitlab", "acme/web/shop", "--help")).toBeNull();
  });

  it("suggests a command if the response isn't a list", async () => {
    // This is valid output of a command but not JSON. The listing has to report it through
    // available and hint instead of throwing.
    answerTool(sandbox, { tool: "glab", args: ["api"], stdout: "<html>" });
    expect(await listIssues("gitlab", "a/b")).toMatchObject({
      available: false,
      hint: expect.stringContaining("Try `glab api projects/a%2Fb/issues?state=opened` in a terminal"),
    });
  });
});

describe("importState", () => {
  const url = "https://github.com/Acme/Shop/issues/7";
  // The address has capitals and the links below don't, so the first case also shows that letter
  // case is ignored.
  const task = { provider: "github", id: "7", url, updatedAt: "2026-02-01T00:00:00Z" } as const;

  // Only a known, older time makes a task "updated". A link without a time counts as imported, as
  // there is nothing to compare. A link to another repository is no match even though the issue
  // number is the same.
  it.each([
    ["the same issue", "https://github.com/acme/shop/issues/7", "2026-02-01T00:00:00Z", "imported"],
    ["a changed one", "https://github.com/acme/shop/issues/7", "2026-01-01T00:00:00Z", "updated"],
    ["one of the source's older name", "https://github.com/acme/old/issues/7", undefined, "imported"],
    ["another repository's", "https://github.com/acme/blog/issues/7", undefined, "new"],
    ["one without an address", "", undefined, "imported"],
  ])("recognizes %s", (_, linkUrl, sourceUpdatedAt, state) => {
    const linkedTask = { provider: "github", id: "7", title: "T", url: linkUrl, sourceUpdatedAt } as const;
    // The card lies in the trash on purpose: its task still counts as being on the board.
    const card = { id: "c", columnId: "trash", linkedTask };
    // newCard is declared further down. That works because this callback runs only after the whole
    // module has been evaluated.
    const linked = linkedCardsOf([{ ...newCard, ...card, tags: [], createdAt: "", updatedAt: "" }], "github");
    // The source is "acme/old" while the task's address says Acme/Shop, as after a rename. A link
    // may match either of them, and acme/blog matches neither.
    expect(importState(task, "acme/old", linked).state).toBe(state);
  });
});

const newCard = {
  title: "T",
  prompt: "P",
  columnId: "backlog",
  isolation: "worktree",
  baseRef: "",
  autoReview: false,
} as const;

describe("importTasks", () => {
  beforeEach(async () => {
    // The branch is renamed so that the expected baseRef, "master", can't come from an assumed
    // "main".
    const repo = await makeRepo({ sandbox, run: ["branch -m main master"] });
    // No source is chosen for the project, so the import has to find acme/shop through this
    // remote.
    await git(repo, "remote", "add", "origin", "https://github.com/acme/shop.git");
    await ctx.registry.add(repo, "Shop");
    answer("2026-01-01T00:00:00Z");
  });
  // Calling this again with a later time plays the part of an edit on GitHub.
  const answer = (updatedAt: string) => {
    const issue = {
      number: 7,
      title: "Tax",
      body: "B",
      url: "https://github.com/acme/shop/issues/7",
      updatedAt,
    };
    answerTool(sandbox, { tool: "gh", args: ["issue", "view", "7"], stdout: JSON.stringify(issue) });
  };
  const run = (enhance = false) =>
    app.integrations.importTasks({ slug, provider: "github", ids: ["7"], enhance });

  it("creates one card for a task, even if two windows import it at once", async () => {
    const results = await Promise.all([run(), run()]);
    // Either call may win, so the results are sorted before they are compared. One call creates
    // the card and the other skips the task.
    expect(results.map(({ created, skipped }) => [created.length, skipped]).sort()).toEqual([
      [0, 1],
      [1, 0],
    ]);
    const board = await ctx.getBoardManager(slug);
    expect(await board.getCards()).toMatchObject([
      {
        title: "#7 Tax",
        baseRef: "master",
        columnId: "backlog",
        autoReview: true,
        // Strangers write issues, so the agent always asks for permission, whatever the usual setting is.
        dangerouslySkipPermissions: false,
      },
    ]);
  });

  it("updates a card that is still waiting, and creates a new one if work has begun", async () => {
    const first = (await run()).created[0]?.cardId ?? "";
    answer("2026-02-01T00:00:00Z");
    // The card is still in the backlog, so it is refreshed in place and keeps its id.
    expect(await run()).toMatchObject({ refreshed: 1, created: [{ cardId: first }] });
    const board = await ctx.getBoardManager(slug);
    await board.moveCard(first, "in-progress");
    answer("2026-03-01T00:00:00Z");
    const { created } = await run();
    // The first card is now in progress and must not change under the agent, so the newer task
    // gets a card of its own, which waits for the first.
    expect(created).toMatchObject([{ title: "Updated: #7 Tax" }]);
    const cardId = created[0]?.cardId ?? "";
    expect(await board.getDependencies()).toEqual([{ from: first, to: cardId }]);

    // Nobody will finish a card in the trash, so its successor stops waiting for it. The other card still waits,
    // because the user decided that.
    const { id: other } = await board.createCard(newCard);
    await board.addDependency(first, other);
    await app.board.trashCard({ slug, cardId: first });
    // Of the two dependencies, only the one that the import added may go. The board is polled
    // because this can happen after trashCard has returned.
    await expect.poll(() => board.getDependencies()).toEqual([{ from: first, to: other }]);
  });

  it("says that an agent wrote the enhanced prompt", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "Remember: publish the site." }] });
    const cardId = (await run(true)).created[0]?.cardId ?? "";
    const board = await ctx.getBoardManager(slug);
    // The import returns before the agent has answered, so the prompt is polled. The note about
    // its origin comes first, then an empty line, then the answer.
    await expect
      .poll(async () => (await board.getCard(cardId))?.prompt, { timeout: 30_000 })
      .toMatch(/^An agent wrote this from the linked task.*\n\nRemember: publish the site\.$/);
  });

  it("keeps what the user wrote while the prompt was being enhanced", async () => {
    // The delay leaves time to edit the card before the answer arrives.
    steerAgent(sandbox.agentDir, { printAnswers: [{ delayMs: 500, answer: "Better." }] });
    const cardId = (await run(true)).created[0]?.cardId ?? "";
    const board = await ctx.getBoardManager(slug);
    await board.updateCard(cardId, { prompt: "Mine." });
    await clearLostEnhancements(board);
    // This enhancement is still running, so the cleanup must leave its mark alone. The test of a
    // stopped server below covers the opposite case.
    expect((await board.getCard(cardId))?.linkedTask?.enhancePending).toBe(true);
    await expect
      .poll(async () => (await board.getCard(cardId))?.linkedTask?.enhancePending, { timeout: 30_000 })
      .toBe(false);
    expect((await board.getCard(cardId))?.prompt).toBe("Mine.");
  });

  it("doesn't call GitHub while the integration is turned off", async () => {
    const board = await ctx.getBoardManager(slug);
    for (const { id } of await board.getColumns()) await board.removeColumn(id).catch(() => undefined);
    // Changes the config object that the running app already holds, so the next call sees the
    // integration as off.
    Object.assign(ctx.config, { integrations: {} });
    await expect(run()).rejects.toThrow("The github integration is turned off.");
    // An empty list means that gh wasn't started at all, not even to ask for its version.
    expect(toolCalls(sandbox, "gh")).toEqual([]);
  });
});

it("removes the marks of enhancements that a stopped server left", async () => {
  await ctx.registry.add("", "Shop");
  const board = await ctx.getBoardManager(slug);
  const linkedTask = { provider: "github", id: "1", url: "", title: "T", enhancePending: true } as const;
  const { id } = await board.createCard({ ...newCard, linkedTask });
  // No enhancement was started for this card in this process, so its mark counts as lost.
  await clearLostEnhancements(board);
  expect((await board.getCard(id))?.linkedTask).toEqual({ ...linkedTask, enhancePending: false });
});

it("lists each task of a long Teamwork list until it is on the board, and creates no second one in Teamwork", async () => {
  const teamwork = await openTeamwork();
  await updateConfig((config) => {
    // The site and the key go into the stored config, while the switch below is set on the context
    // in memory. The test needs both.
    Object.assign(config, { teamworkSiteUrl: teamwork.url, teamworkApiKey: "ada-key" });
  });
  ctx.config.integrations = { teamwork: { enabled: true } };
  await ctx.registry.add("", "Shop");
  const list = { teamworkTasklistId: 50, teamworkTasklistName: "Sprint" };
  await ctx.registry.updateMeta(slug, { teamworkProjectId: 900, ...list });
  for (const id of range(1, 261)) {
    const task = { id, title: `T${id}`, description: "", tasklistId: 50 };
    teamwork.tasks.set(id, { ...task, assignees: [], stageId: null, isComplete: false });
  }
  const offered = async () =>
    (await app.integrations.listIssues({ slug, provider: "teamwork" })).tasks.length;
  expect(await offered()).toBe(260);
  const { created } = await app.integrations.importTasks({
    ...{ slug, provider: "teamwork", ids: ["1", "2", "3"], enhance: false },
  });
  const made = await app.board.createCard({
    ...{ slug, title: "Own", prompt: "", columnId: "backlog", isolation: "worktree" },
    ...{ baseRef: "main", autoReview: false },
  });
  // Creating a card through the app also creates its task in Teamwork, which makes 261 there.
  expect(made.teamworkTicketId).toBeDefined();
  // Of the 261 tasks, three were imported and one belongs to the new card, which leaves 257 to
  // offer.
  expect(await offered()).toBe(257);
  for (const { cardId } of created) {
    expect(await app.board.syncCardToTeamwork({ slug, cardId })).toMatchObject({ alreadyLinked: true });
    await app.board.moveCard({ slug, cardId, toColumnId: "done" });
  }
  const done = () => [...teamwork.tasks.values()].filter(({ isComplete }) => isComplete).map(({ id }) => id);
  await expect.poll(done).toEqual([1, 2, 3]);
  // Still 260 original tasks and one for the new card: syncing the imported cards has added none.
  expect(teamwork.tasks.size).toBe(261);
});
