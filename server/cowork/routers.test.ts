/*
 * Calls procedures through an in-process caller, with a context built from the default config. The
 * setup opens a sandbox and makes a new context and caller before each test, so the tests add the
 * items, projects and cards they need themselves.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { OpenedContext } from "../boot/create-server-context.js";
import { createServerContext } from "../boot/create-server-context.js";

type Caller = ReturnType<typeof createAppCaller>;

let ctx: OpenedContext;
let app: Caller;
beforeEach(() => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
});

const session = { slug: "shop", cardId: "1a2b3c" };

describe("before Cowork is set up", () => {
  // The rows take `app` as a parameter because the table is built while the tests are being
  // collected, before `beforeEach` has assigned the outer variable.
  it.each<[string, (app: Caller) => Promise<unknown>, unknown]>([
    ["coworker.listItems", (app) => app.coworker.listItems(), []],
    ["coworker.linkedCardStatus", (app) => app.coworker.linkedCardStatus({ cards: [] }), {}],
    ["coworker.canTurnIntoSkill", (app) => app.coworker.canTurnIntoSkill(session), false],
    ["capabilities.features", (app) => app.capabilities.features(), { features: [] }],
  ])("%s returns an empty answer", async (_, call, answer) => {
    expect(await call(app)).toEqual(answer);
  });

  it("refuses to start a chip, and creates nothing for it", async () => {
    await expect(app.coworker.startBuildYourOwn({ fromSession: session })).rejects.toMatchObject({
      code: "NOT_FOUND",
    });
    // A refusal must leave neither a project nor an item behind, so both lists are checked.
    expect([await ctx.registry.list(), await app.coworker.listItems()]).toEqual([[], []]);
  });
});

describe("coworker.listItems", () => {
  it("leaves archived items out unless asked for", async () => {
    const store = await ctx.getCoworkerStore();
    const open = await store.create({ type: "chat", title: "Open", input: {} });
    const { id } = await store.create({ type: "chat", title: "Old", input: {} });
    const old = await store.update(id, { archived: true });
    expect(await app.coworker.listItems()).toEqual([open]);
    // `toEqual` compares the order too: the item that was created and updated last comes first.
    expect(await app.coworker.listItems({ includeArchived: true })).toEqual([old, open]);
  });
});

describe("coworker.linkedCardStatus", () => {
  it("returns the column and session of each card, and reports a deleted card as trashed", async () => {
    await ctx.registry.add("", "Shop");
    const { id: projectId } = await ctx.registry.add("", "Site");
    const newCard = { title: "T", prompt: "P", isolation: "worktree", baseRef: "" } as const;
    const idle = await (await ctx.getBoardManager("shop")).createCard({ ...newCard, columnId: "backlog" });
    const live = await (await ctx.getBoardManager("site")).createCard({ ...newCard, columnId: "review" });
    await (await ctx.getSessionManager("site")).create(live.id, "/nowhere");

    // Covers a card without a session, a card id that doesn't exist, a card with a session, and a
    // slug that is a path.
    const cards = [
      { slug: "shop", cardId: idle.id },
      { slug: "shop", cardId: "gone" },
      { slug: projectId, cardId: live.id },
      { slug: "../x", cardId: "1" },
    ];
    // Four cards go in and three entries come out: "../x" gets no entry, and doesn't make the
    // whole call fail.
    expect(await app.coworker.linkedCardStatus({ cards })).toEqual({
      [idle.id]: { columnId: "backlog" },
      [live.id]: { columnId: "review", sessionState: "idle" },
      gone: { columnId: "trash" },
    });
  });
});
