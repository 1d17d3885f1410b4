/*
 * Tests what happens to coworker items over their life: archiving, renaming, tracked runs, repair
 * after a killed server, and requests to a team's cloud. Calls go through the app where possible,
 * and straight to the item store, startTrackedRun or repairItems otherwise. No server is really
 * killed: a test creates an item and then runs the repair with a start time later than that item.
 * Runs go on in the background after they were started, so their results are polled.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, openTeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getDataDir } from "../../store/paths.js";
import type { StudioJobs } from "../context.js";
import { devRequestNotificationPlan } from "./dev-requests.js";
import { repairItems } from "./repairs.js";
import { startTrackedRun } from "./tracked-run.js";

let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>["coworker"];
// The sandbox is applied first, so that the context is created inside it.
beforeEach(() => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx).coworker;
});

it("archives a project of 100 items, finds it by one item's text, and restores it whole", async () => {
  const items = await ctx.getCoworkerStore();
  const { id: projectId } = await app.createProject({ name: "Bakery" });
  // Only item 42 contains the word. The project search must still count all 100 items, while the
  // item search returns just that one.
  for (let n = 0; n < 100; n++) {
    const { id } = await items.create({
      type: "chat",
      title: `Chat ${n}`,
      input: n === 42 ? "sourdough" : "",
    });
    await items.update(id, { projectId });
  }
  await app.removeProject({ id: projectId, items: "archive" });
  expect(await app.listItems()).toEqual([]);
  // The capital letters check that the search ignores case.
  expect(await app.listArchivedProjects({ query: "SOURdough" })).toMatchObject([
    { id: projectId, itemCount: 100 },
  ]);
  expect(await app.listArchivedItems({ query: "sourdough" })).toMatchObject([
    { title: "Chat 42", snippet: "sourdough" },
  ]);
  expect(await app.restoreProject({ id: projectId })).toEqual({ ok: true, restoredItems: 100 });
  expect(await app.listItems()).toHaveLength(100);

  // This time the items stay in the list and only lose their project.
  await app.removeProject({ id: projectId, items: "move-to-main" });
  expect((await app.listItems()).filter((item) => item.projectId)).toEqual([]);
  const [item] = await app.listItems();
  // The project was removed above, so nothing can be assigned to it any more.
  await expect(app.assignItem({ id: item?.id ?? "", projectId })).rejects.toThrow("Project not found");
});

it("renames an item and its card, or only the item if the card can't be reached", async () => {
  await ctx.registry.add("", "Shop");
  const board = await ctx.getBoardManager("shop");
  const card = await board.createCard({
    title: "A",
    prompt: "",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "",
  });
  const items = await ctx.getCoworkerStore();
  const make = (boardCardId: string) =>
    items.create({ type: "chat", title: "A", input: {}, links: { boardProjectSlug: "shop", boardCardId } });
  // The second item links to a card that doesn't exist. Its rename must succeed all the same.
  for (const { id } of [await make(card.id), await make("gone")]) {
    // The spaces around the new title are removed before it is stored.
    expect(await app.renameItem({ id, title: " B " })).toMatchObject({ title: "B" });
  }
  expect(await board.getCard(card.id)).toMatchObject({ title: "B" });
  await expect(app.renameItem({ id: "none", title: "B" })).rejects.toMatchObject({ code: "NOT_FOUND" });
});

it("no longer shows an export as running if its server was killed", async () => {
  const items = await ctx.getCoworkerStore();
  const make = () =>
    items.create({ type: "chat", title: "A", input: {}, links: { exportingGdoc: true, kept: 1 } });
  const { id: left } = await make();
  // Creates an item dated eight hours ahead, as happens if the clock is set back later. Only Date
  // is faked, so real timers keep running while the item is stored.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 8 * 60 * 60_000 });
  const { id: ahead } = await make();
  vi.useRealTimers();
  // Makes sure that the start is later than the first item, even if the clock counts whole
  // milliseconds.
  await new Promise((resolve) => setTimeout(resolve, 5));
  const start = new Date();
  const { id: current } = await make();
  await repairItems(ctx, start);
  // The item from the future is dated after the start as well, so a plain comparison with the
  // start would miss it. The repair must reset only the export flag and keep the other links.
  for (const id of [left, ahead])
    expect((await items.get(id))?.links).toEqual({ exportingGdoc: false, kept: 1 });
  // This item belongs to the running server, so its export may still be going on.
  expect((await items.get(current))?.links).toMatchObject({ exportingGdoc: true });
});

it("marks a finished run as unread until the user opens its result, and keeps its position in the list", async () => {
  const run = { type: "seo", title: "A", input: {}, request: null, work: async () => "found" };
  const { itemId: id } = await startTrackedRun(ctx, run);
  const item = async () => (await ctx.getCoworkerStore()).get(id);
  await expect.poll(item).toMatchObject({ status: "done", isUnseen: true, output: "found" });
  const before = await item();
  await app.seeItem({ id });
  // Compares the whole item, so opening a result may change nothing but the unread mark, including
  // whatever the list is sorted by.
  expect(await item()).toEqual({ ...before, isUnseen: undefined });
});

it("keeps the request of a run for another try, until there is a result or the item is deleted", async () => {
  // The request is large on purpose: with 20,000 paths in it, it would bloat the list if it were
  // stored on the item.
  const request = { urls: Array.from({ length: 20_000 }, (_, at) => `/p/${at}`) };
  const ends = [async () => "found", () => Promise.reject(new Error("No."))];
  const started = ends.map((work) =>
    startTrackedRun(ctx, { type: "seo", title: "A", input: {}, request, work }),
  );
  const [done = "", failed = ""] = (await Promise.all(started)).map(({ itemId }) => itemId);
  const statusOf = async (id: string) => (await (await ctx.getCoworkerStore()).get(id))?.status;
  await expect.poll(() => Promise.all([done, failed].map(statusOf))).toEqual(["done", "failed"]);
  const kept = (itemId: string) => app.runRequest({ itemId });
  // Polled, because the request may be removed a moment after the status has become "done".
  await expect.poll(() => kept(done)).toBeNull();
  expect(await kept(failed)).toEqual(request);
  // The list is loaded as a whole, so it must not contain the request of either run.
  expect(JSON.stringify(await app.listItems())).not.toContain("/p/1");
  await app.deleteItem({ id: failed });
  // Deleting the item must also remove its stored request, otherwise it would be left behind
  // without an owner.
  expect(await kept(failed)).toBeNull();
});

it("creates no item if its request can't be stored", async () => {
  await mkdir(join(getDataDir(), "coworker"), { recursive: true });
  // A plain file sits where the folder for requests belongs, so storing a request below it fails.
  await writeFile(join(getDataDir(), "coworker", "requests"), "");
  const run = { type: "seo", title: "A", input: {}, request: { url: "a" }, work: async () => "found" };
  await expect(startTrackedRun(ctx, run)).rejects.toThrow();
  // An item without its request couldn't be tried again, so none may remain.
  expect(await app.listItems()).toEqual([]);
});

it("delivers a picture that was being created when the server was killed, and pays for it once", async () => {
  // Records the calls to the studio in order. Since push returns the new length, it also steers
  // follow: "image" is entry 1, the first wait is entry 2 and never ends, and the wait after the
  // repair is entry 3 and gets the picture.
  const asked: string[] = [];
  const studio: StudioJobs = {
    // Rejects, so the test fails if the picture is made in one go. Only separate calls for
    // creating and following allow a wait to be resumed.
    run: () => Promise.reject(new Error("It has its own halves.")),
    async create(cartridgeId) {
      asked.push(cartridgeId);
      return "job1";
    },
    // The first server is killed while it waits.
    follow: async ({ jobId }) => (asked.push(jobId) < 3 ? new Promise(() => {}) : "https://a.example/1.png"),
  };
  ctx.planMedia = { ...ctx.planMedia, resolveStudio: () => studio };
  const args = { prompt: "Warm bread", reference: "data:image/png;base64,AAAA" };
  const cartridge = { cartridgeId: "image", label: "Image", outExt: "png" };
  const { itemId } = await app.generateAsset({ ...cartridge, args, pictures: { reference: "a.png" } });
  expect(await app.runRequest({ itemId })).toMatchObject({
    args: { prompt: "Warm bread" },
    pictures: { reference: "a.png" },
  });
  // The start lies one second ahead, so the item counts as left over from an earlier server.
  await repairItems(ctx, new Date(Date.now() + 1_000));
  const item = async () => (await ctx.getCoworkerStore()).get(itemId);
  await expect
    .poll(item)
    .toMatchObject({ title: "Warm bread", status: "done", output: { assetUrl: "https://a.example/1.png" } });
  // "image" appears once, so only one job was created and paid for. The same job was then followed
  // twice, before and after the repair.
  expect(asked).toEqual(["image", "job1", "job1"]);
});

it("explains what to do about interrupted runs, and where to look first after an interrupted build", async () => {
  const items = await ctx.getCoworkerStore();
  // Creates an item, treats it as interrupted at once and returns the error the user gets to see.
  const errorAfter = async (type: string, input: object) => {
    const { id } = await items.create({ type, title: "A", input });
    await repairItems(ctx, new Date(Date.now() + 1_000));
    return (await items.get(id))?.error;
  };
  expect(await errorAfter("seo", { kind: "destination-check" })).toMatch(/Start it again\.$/);
  expect(await errorAfter("ads", { kind: "ads-review" })).toMatch(/Start it again\.$/);
  // A build may have changed the ads account before it stopped, so the message must name the
  // account to look at and not just suggest another start.
  expect(await errorAfter("ads", { kind: "ads-build", accountId: "1-2" })).toMatch(
    /^It may have created campaigns\..* account 1-2 before/,
  );
});

const now = new Date("2026-05-01T12:00:00Z");
/**
 * The workflow has no stage, so the expected plan contains neither of them.
 */
const project = { teamworkTasklistId: 7, teamworkDefaultWorkflowId: 1 };
it.each([
  ["a word", "soon", 1],
  ["36 hours ahead", "2026-05-03", 2],
  ["in the past", "2026-04-01", 1],
])("calculates the due days for a request whose date is %s", (_, neededBy, dueDays) => {
  expect(devRequestNotificationPlan(project, { createTeamworkTask: true, neededBy, now })).toEqual({
    create: true,
    tasklistId: 7,
    assigneeUserIds: [],
    dueDays,
  });
});

it("puts a dev request on the team's board, even if its Teamwork task can't be created", async () => {
  const cloud = await openTeamCloud();
  ctx.getCloudConfig = () => ({ workersUrl: cloud.url, apiToken: cloud.token });
  ctx.config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
  cloud.addProject("shop");
  const { id: targetProjectId } = await ctx.registry.add("", "Shop");
  // Without a tasklist, the plan would end all three requests before syncCardToTeamwork is called.
  await ctx.registry.updateMeta("shop", { cloudSynced: true, teamworkTasklistId: 7 });
  const request = {
    targetProjectId,
    title: "Fix it",
    description: "All of it",
    neededBy: "soon",
    requesterName: "Ada",
  };

  // The request doesn't mention createTeamworkTask, yet the reason isn't "notifications-off", so
  // the app asks for a task by default.
  expect((await app.createDevRequest(request)).notification).toEqual({
    status: "skipped",
    reason: "teamwork-not-configured",
  });
  ctx.syncCardToTeamwork = async () => {
    throw new Error("Teamwork API error: 500");
  };
  // The error is reported in the notification and the call itself succeeds, because the card is
  // already on the board.
  const failed = await app.createDevRequest(request);
  expect(failed.notification).toEqual({ status: "failed", reason: "Teamwork API error: 500" });
  ctx.syncCardToTeamwork = async () => ({ id: 5, url: "https://tw.test/5" });
  // The same request was sent three times and the item links to card "r3", so finished requests
  // don't block a repeat. The note appears because the project has no default assignees.
  expect(await app.createDevRequest(request)).toMatchObject({
    notification: { status: "created", taskId: "5", note: "no-assignees" },
    item: { status: "handed-off", links: { boardCardId: "r3", teamworkTaskId: "5" } },
  });
  // The cloud doesn't know "x", so it is left out of the result and causes no error.
  expect(await app.requestStatus({ cardIds: ["r1", "x"] })).toEqual({ r1: "open" });
});
