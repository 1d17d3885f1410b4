/*
 * Follows a shared board through times when its cloud can't be used. A maintenance pass keeps a
 * copy of the team's board, switching the cloud off makes the project work on that copy, and a
 * pass after switching it on again sends what was changed here. Tests therefore run maintenance
 * before they switch off. They change the cloud's rows directly to play the team, and compare the
 * boards through `here` and `there`.
 */
import { utimes } from "node:fs/promises";
import { beforeEach, expect, it, vi } from "vitest";
import type { TeamCloud } from "../../../../test/bench/index.js";
import type { OpenedContext } from "../../../boot/create-server-context.js";
import { keepSharedBoard } from "../../../boot/maintenance/keep-shared-board.js";
import { getLastBoardPath } from "../../../store/paths.js";
import { changeMeta } from "../../../store/projects/project-metas.js";
import { setConfig } from "../../machine/config/procedures.js";
import { openCloudSite, type ProjectCaller } from "./cloud-site.fixture.js";
import { sendLateCards } from "./late-cards.js";

let cloud: TeamCloud;
let ctx: OpenedContext;
let project: ProjectCaller;
/**
 * The cloud's own rows, not a copy. Changing one is what an edit by the team looks like.
 */
let cards: Record<string, unknown>[];

const rowOf = (id: string, title: string, column = "backlog") => ({
  ...{ id, title, prompt: `Do ${title}`, column_id: column, updated_at: "2026-02-03T04:05:06.000Z" },
});

beforeEach(async () => {
  ({ cloud, ctx, project } = await openCloudSite());
  await ctx.registry.add("", "Shop");
  // The local board from before the project was shared.
  const board = await ctx.getBoardManager("shop");
  // This card was never sent to the cloud. It shows what happens to local cards that the team's
  // board lacks.
  await board.createCard({
    title: "Old",
    prompt: "",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
  });
  // Marks the project as shared without moving its board, so that "Old" stays here and the cloud's
  // cards stay unknown to the local file.
  await changeMeta("shop", (meta) => {
    Object.assign(meta, { cloudSynced: true, cloudBrain: cloud.url });
  });
  // The manager opened above belongs to the local board. Without this, later calls could still get
  // that one.
  await ctx.evictBoardManager("shop");
  ({ cards } = cloud.addProject("shop", {
    cards: [rowOf("aaa11", "Tax"), rowOf("bbb22", "Mail", "review")],
  }));
});

/**
 * Does one pass for the only project, with a signal that is never aborted.
 */
const runMaintenance = async () => {
  const [shop] = await ctx.registry.listWithSlugs();
  if (!shop) throw new Error("There is no project.");
  const pass = { ctx, project: shop, signal: new AbortController().signal, aside: () => undefined };
  await keepSharedBoard(pass);
};
/**
 * Maps titles to columns, so the cards in a test need different titles.
 */
const here = async () => {
  const all = await (await ctx.getBoardManager("shop")).getCards();
  return Object.fromEntries(all.map(({ title, columnId }) => [title, columnId]));
};
const there = () => Object.fromEntries(cards.map(({ title, column_id }) => [String(title), column_id]));
/**
 * Keeps the other cloud settings, so `{ enabled: false }` doesn't lose the address.
 */
const set = async (changes: object) => {
  const { cloud: before } = ctx.config;
  await setConfig(ctx, { key: "cloud", value: { ...before, ...changes } });
};

// The last value restores the connection. It is null in the second case because the bench cloud's
// address is known only once the test runs.
it.each([
  ["switched off", { enabled: false }, { enabled: true }],
  ["that of another organization", { workersUrl: "http://127.0.0.1:9/" }, null],
])(
  "shows a shared board as it was last read while the cloud is %s, and sends the changes afterwards",
  async (_, away, back) => {
    const { workersUrl } = ctx.config.cloud ?? {};
    await runMaintenance();
    await set(away);
    // The local board takes over some time after the setting changes, hence the wait. "Old" goes
    // to the trash because the copy of the team's board doesn't have it.
    await vi.waitFor(async () =>
      expect(await here()).toEqual({ Tax: "backlog", Mail: "review", Old: "trash" }),
    );

    const board = await ctx.getBoardManager("shop");
    await board.updateCard("aaa11", { title: "Taxes" });
    await board.moveCard("aaa11", "on-hold");
    await board.createCard({
      title: "New",
      prompt: "",
      columnId: "backlog",
      isolation: "worktree",
      baseRef: "main",
    });
    // The team keeps working in the meantime.
    Object.assign(cards[0] ?? {}, { prompt: "Do it twice", updated_at: "2026-02-04T00:00:00.000Z" });
    // The team moves "Mail", which nobody touches here, and edits only the prompt of the card that
    // was renamed and moved here.
    Object.assign(cards[1] ?? {}, { column_id: "done", updated_at: "2026-02-04T00:00:00.000Z" });
    // Opening the board again shows the same cards.
    await ctx.evictBoardManager("shop");
    expect(await here()).toEqual({ Taxes: "on-hold", Mail: "review", New: "backlog", Old: "trash" });

    await set(back ?? { workersUrl });
    await runMaintenance();
    // Each side's changes survive: title and column of the first card from here, its prompt and
    // the column of "Mail" from the team. "New" is sent, but "Old" isn't, as it is in the trash.
    expect(there()).toEqual({ Taxes: "on-hold", Mail: "done", New: "backlog" });
    expect(cards[0]).toMatchObject({ prompt: "Do it twice" });
    expect(await here()).toEqual(there());
  },
);

it("never moves the team's cards to the trash because the copy of the board lacked them", async () => {
  await runMaintenance();
  await set({ enabled: false });
  await (await ctx.getBoardManager("shop")).createCard({
    title: "New",
    prompt: "",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
  });
  await set({ enabled: true });
  // Sends "New" without a maintenance pass, so the cloud has the card while the copy here still
  // lacks it.
  await sendLateCards("shop", { workersUrl: cloud.url, apiToken: cloud.token });
  // The connection is lost again before the copy is renewed. After a restart, the server merges the old copy once more.
  await utimes(getLastBoardPath("shop"), 1, 1);
  // The list of cards can't be read, so the copy can't be renewed before the cloud is switched
  // off.
  const restore = cloud.replace("GET /api/projects/*/cards", { status: 500, json: {} });
  await set({ enabled: false });
  // The old copy puts "New" in the trash here. That must not be sent as if the user had done it.
  expect(await here()).toMatchObject({ New: "trash" });
  restore();
  for (const enabled of [true, false, true]) {
    await set({ enabled });
    if (enabled) await runMaintenance();
    else await vi.waitFor(async () => expect(await here()).toMatchObject({ New: "backlog" }));
  }
  expect(there()).toEqual({ Tax: "backlog", Mail: "review", New: "backlog" });
});

it("sends new dependencies between the team's cards, but none that the team has removed since", async () => {
  const { dependencies } = cloud.addProject("shop", {
    cards: ["aaa11", "bbb22", "ccc33"].map((id) => rowOf(id, id)),
    dependencies: [{ from_card_id: "ccc33", to_card_id: "bbb22" }],
  });
  await runMaintenance();
  await set({ enabled: false });
  await (await ctx.getBoardManager("shop")).addDependency("aaa11", "bbb22");
  // The team removes its dependency while the cloud is off here. The copy still has it, but only
  // the one added here may be sent.
  dependencies.length = 0;
  await set({ enabled: true });
  await runMaintenance();
  expect(dependencies).toEqual([{ from_card_id: "aaa11", to_card_id: "bbb22" }]);
});

it("doesn't replace the team's board with an old one after it was disconnected without the cloud", async () => {
  await runMaintenance();
  await set({ enabled: false });
  await project.disconnectProjectFromVoxbury({ slug: "shop" });
  // The team changes the card after this machine has left with an older copy. Nothing was changed
  // here, so the next sync must not send the old title or column.
  Object.assign(cards[0] ?? {}, {
    title: "Taxes",
    column_id: "done",
    updated_at: "2026-02-04T00:00:00.000Z",
  });
  await set({ enabled: true });
  expect(await project.syncToVoxbury({ slug: "shop" })).toMatchObject({ failures: [] });
  expect(there()).toMatchObject({ Taxes: "done", Mail: "review" });
});

it("keeps what was created between disconnecting and joining again", async () => {
  await runMaintenance();
  await project.disconnectProjectFromVoxbury({ slug: "shop" });
  const board = await ctx.getBoardManager("shop");
  await board.createCard({
    title: "New",
    prompt: "",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "main",
  });
  // The team deletes "Tax", which the local board still has. Joining must send "New" without
  // bringing "Tax" back.
  cards.splice(0, 1);
  await project.joinProject({ slug: "shop", localPath: "" });
  expect(there()).toMatchObject({ New: "backlog", Mail: "review" });
  expect(there()).not.toHaveProperty("Tax");
});

it("doesn't delete a project if its list of cards comes back empty", async () => {
  await runMaintenance();
  // An empty array is a well-formed answer, so checking its shape alone wouldn't stop the
  // deletion.
  cloud.handle("GET /api/projects/shop/cards", () => ({ json: [] }));
  await expect(project.removeProjectFromVoxbury({ slug: "shop" })).rejects.toThrow(
    "Couldn't pull cards from Voxbury before delete: its list of cards lacks some that are there. Aborting — your data is safe.",
  );
  expect(cloud.projects.has("shop")).toBe(true);
});
