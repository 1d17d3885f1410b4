/*
 * Plays Ann's machine `a` and Bob's machine `b` in one process, against one fake cloud, and checks
 * what the team's shared board does when both touch the same card. The first tests lose or fail
 * single requests and count the cards that remain. The others let Ann's agent work while Bob or
 * the cloud interferes. Call `use` before acting as a machine, because it sets the environment
 * variables that make this process that machine. Bob's is active after the setup.
 */
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { Card } from "../../common/records/board.js";
import { isAlive, type Replacement, type TeamCloud } from "../../test/bench/index.js";
import { createCard } from "../agents/cards/create-card.js";
import { backfillCloudProjects } from "./jobs/cloud-projects.js";
import { type Machine, openTwoMachines } from "./two-machines.fixture.js";

const slug = "shop";
let cloud: TeamCloud;
let a: Machine;
let b: Machine;

const use = (machine: Machine) => machine.use();

beforeEach(async () => {
  ({ cloud, a, b } = await openTwoMachines());
});

/**
 * Gives an empty list for a project that the cloud no longer has, which one of the cases below
 * relies on.
 */
const cardsOf = (project: string) => cloud.projects.get(project)?.cards ?? [];

describe("a card that is created, moved or deleted exists only once, even if a response is lost", () => {
  // In the first case the request has no effect. `isDone` marks those in which the cloud has
  // carried it out, although the client gets no proper answer.
  const lost: [string, Replacement & { isDone?: boolean }][] = [
    ["the request never arrives", { status: 503 }],
    ["only its answer is lost", { drop: true, isDone: true }],
    ["a gateway answers", { status: 504, isDone: true }],
    ["a network's sign-in page answers", { text: "<html>Sign in</html>", isDone: true }],
  ];
  const card = { title: "Tax", prompt: "Fix it" };

  it.each(lost)("when %s", async (_, reply) => {
    // Acts like a user who tries again only if the board shows that nothing has happened. The
    // first error is ignored, but a second attempt has to succeed.
    const again = async (act: () => Promise<unknown>, isDone: () => boolean) => {
      await act().catch(() => undefined);
      if (!isDone()) await act();
    };
    cloud.replace("POST /api/projects/*/cards", { ...reply, times: 1 });
    await again(
      () => createCard(b.ctx, { slug, origin: "form", card }),
      () => cardsOf(slug).length > 0,
    );
    expect(cardsOf(slug)).toHaveLength(1);

    const cardId = String(cardsOf(slug)[0]?.id);
    cloud.handle("GET /api/projects/shop/cards/*/comments", () => ({
      json: [{ id: 1, author_name: "Kim", body: "Mind the VAT", created_at: "2026-01-01T10:00:00Z" }],
    }));
    const comments: unknown[] = [];
    cloud.handle("POST /api/projects/blog/cards/*/comments", ({ body }) => {
      comments.push(body);
      return { json: { id: 2 } };
    });
    cloud.replace("DELETE /api/projects/*/cards/*", { ...reply, times: 1 });
    const move = () => b.app.board.moveCards({ sourceSlug: slug, destSlug: "blog", cardIds: [cardId] });
    await again(move, () => cardsOf(slug).length === 0);
    expect([cardsOf(slug).length, cardsOf("blog").length]).toEqual([0, 1]);
    // Looks at the last post only, so this doesn't check how often the comment was copied.
    expect(comments.at(-1)).toEqual({ body: "Mind the VAT", authorName: "Kim" });
  });
});

it.each(["backlog", "trash"])(
  "a card in %s that a failed move has copied, and that was changed since, is moved only once",
  async (columnId) => {
    const card = { title: "Tax", prompt: "Fix it", columnId };
    const { id: cardId } = await createCard(b.ctx, { slug, origin: "form", card });
    const move = () => b.app.board.moveCards({ sourceSlug: slug, destSlug: "blog", cardIds: [cardId] });
    // A move copies the card first and deletes the original afterwards. With failing deletes, the
    // card stays in both projects, which is where the second move has to pick up.
    cloud.replace("DELETE /api/projects/*/cards/*", { status: 503, times: 2 });
    expect(await move()).toMatchObject({
      skipped: [{ reason: expect.stringContaining("It was copied to Blog") }],
    });
    // Changes the original only, so the copy in Blog is out of date. The second move must bring
    // the new prompt there without adding a second card.
    await b.app.board.updateCard({ slug, cardId, updates: { prompt: "Fix all of it" } });
    await move();
    expect([cardsOf(slug), cardsOf("blog")]).toMatchObject([[], [{ prompt: "Fix all of it" }]]);
    expect(cardsOf("blog")).toHaveLength(1);
  },
);

describe("an agent at work on another machine", () => {
  let cardId: string;
  let pid: number;
  // Functions that undo the replaced responses of a case. They run before the final checks.
  let restored: (() => void)[];

  // Starts an agent on Ann's machine and then switches to Bob's, so a test that begins as Ann has
  // to call `use(a)` itself.
  beforeEach(async () => {
    restored = [];
    use(a);
    const card = { title: "Tax", prompt: "until: never" };
    cardId = (await createCard(a.ctx, { slug, origin: "form", card })).id;
    await a.app.session.start({ slug, cardId });
    pid = a.ctx.terminalManager.getPid(cardId) ?? 0;
    expect(isAlive(pid)).toBe(true);
    use(b);
  });

  const column = () => cardsOf(slug).find(({ id }) => id === cardId)?.column_id;
  const elsewhere = "Ann works on this card on another machine.";

  it("is ended if an older program has deleted its card, and its user is told", async () => {
    use(a);
    await a.tick();
    // Empties the cloud's own list, past the checks that a current program makes before it
    // deletes. In the table below, only the response to the list request is empty, and there the
    // agent must survive.
    cloud.projects.get(slug)?.cards.splice(0);
    await a.tick();
    expect(isAlive(pid)).toBe(false);
    const workspacePath = join(a.sandbox.worktreeDir, cardId);
    expect(await a.app.session.endedAgents({ slug })).toEqual([{ cardId, title: "Tax", workspacePath }]);
    await a.app.session.dismissEndedAgent({ slug, taskId: cardId });
    expect(await a.app.session.endedAgents({ slug })).toEqual([]);
  });

  it("belongs to its machine even if all cards were started at once and the cloud didn't know the user", async () => {
    use(a);
    const silent = cloud.replace("GET /api/whoami", { status: 503 });
    const card = { title: "Toll", prompt: "until: never" };
    const { id } = await createCard(a.ctx, { slug, origin: "form", card });
    // Contains just the new card, because the one from the setup already has its agent.
    expect(await a.app.session.startAll({ slug })).toMatchObject({ started: [id] });
    silent();
    // The name couldn't be known at the start, so it has to be added to the card once the cloud
    // answers again.
    await expect.poll(() => cardsOf(slug).at(-1)?.primary_assignee_name).toBe("Ann");
    use(b);
    await expect(b.app.board.deleteCard({ slug, cardId: id })).rejects.toThrow(elsewhere);
    use(a);
    for (let pass = 0; pass < 2; pass++) await a.tick();
    expect(a.ctx.terminalManager.isAlive(id)).toBe(true);
  });

  it("belongs to its machine even on a board with Teamwork, if that isn't connected", async () => {
    for (const machine of [a, b]) {
      use(machine);
      await machine.ctx.registry.updateMeta(slug, { teamworkProjectId: 5 });
    }
    use(a);
    const card = { title: "Toll", prompt: "until: never" };
    const { id } = await createCard(a.ctx, { slug, origin: "form", card });
    await a.app.session.start({ slug, cardId: id });
    use(b);
    await expect(b.app.session.approve({ slug, taskId: id })).rejects.toThrow("has no work of this card");
  });

  it("isn't started if a colleague starts the card at the same moment", async () => {
    use(a);
    const card = { title: "Toll", prompt: "until: never" };
    const { id } = await createCard(a.ctx, { slug, origin: "form", card });
    let owner: string | null = null;
    // Simulates the race: the card looks free until Ann's machine writes its owner, and whatever
    // it writes, Kim's name is read back.
    Object.defineProperty(cardsOf(slug).at(-1), "primary_assignee_name", {
      enumerable: true,
      get: () => owner,
      set: () => {
        owner = "Kim";
      },
    });
    const skipped = [{ cardId: id, reason: "Kim has just started it" }];
    expect(await a.app.session.startAll({ slug })).toMatchObject({ started: [], skipped });
    expect(a.ctx.terminalManager.isAlive(id)).toBe(false);
    // The card stays in progress, because it is Kim's work now.
    expect(cardsOf(slug).at(-1)).toMatchObject({ column_id: "in-progress" });
  });

  it("can't be ended by a colleague who has older work on its card", async () => {
    const card = { title: "Levy", prompt: "until: never" };
    const { id } = await createCard(b.ctx, { slug, origin: "form", card });
    await b.app.session.start({ slug, cardId: id });
    await b.app.board.moveCard({ slug, cardId: id, toColumnId: "backlog" });
    // Lets Bob's time log finish before the switch, because both machines share this process and
    // its environment.
    await b.ctx.timeAutoLog.idle();
    use(a);
    await a.app.session.start({ slug, cardId: id });
    use(b);
    expect(await b.app.session.whoseWork({ slug, taskId: id })).toMatchObject({ kind: "taken over" });
    await expect(b.app.board.deleteCard({ slug, cardId: id })).rejects.toThrow(elsewhere);
  });

  // Gives Bob's machine a completed session for the card that Ann's agent works on. Such old work
  // must not count as a right to the card.
  const completedBefore = async () => {
    const sessions = await b.ctx.getSessionManager(slug);
    await sessions.create(cardId, join(b.sandbox.worktreeDir, cardId));
    await sessions.setState(cardId, "completed");
  };

  // Each case has a title, what happens, and the refusal that Bob must get. With null the action
  // succeeds, but Ann's agent must survive it all the same.
  it.each<[string, () => Promise<unknown>, string | null]>([
    ["deletes its card", () => b.app.board.deleteCard({ slug, cardId }), elsewhere],
    [
      "moves it to another project",
      async () => {
        const { skipped } = await b.app.board.moveCards({
          sourceSlug: slug,
          destSlug: "blog",
          cardIds: [cardId],
        });
        // `moveCards` reports a refusal in its result instead of rejecting, so turn it into the
        // error that the table expects.
        throw new Error(skipped[0]?.reason);
      },
      elsewhere,
    ],
    [
      "trashes it and empties the trash",
      async () => {
        // Set the card's total time, which the real cloud adds up itself.
        Object.assign(cardsOf(slug)[0] ?? {}, { total_time_ms: 5_000 });
        await b.app.board.trashCard({ slug, cardId });
        // Emptying the trash doesn't reject either. It names the owner of the card that it had to
        // leave.
        expect(await b.app.board.emptyTrash({ slug })).toMatchObject({ elsewhere: [{ owner: "Ann" }] });
      },
      null,
    ],
    [
      "completes it, while nobody says who asks",
      () => {
        // This isn't added to `restored`, so the cloud doesn't tell Ann's machine who she is
        // during the passes below either.
        cloud.replace("GET /api/whoami", { status: 503 });
        return b.app.session.approve({ slug, taskId: cardId });
      },
      "This machine has no work of this card",
    ],
    [
      "completes it, and had already completed it before it was continued",
      async () => {
        await completedBefore();
        return b.app.session.approve({ slug, taskId: cardId });
      },
      "This machine has no work of this card",
    ],
    [
      "deletes it, and had completed it before it was continued",
      async () => {
        await completedBefore();
        return b.app.board.deleteCard({ slug, cardId });
      },
      elsewhere,
    ],
    ["removes the project", async () => void cloud.projects.delete(slug), null],
    [
      "gets an empty list of projects",
      async () => void restored.push(cloud.replace("GET /api/projects", { json: [] })),
      null,
    ],
    [
      "gets an empty list of cards",
      async () => void restored.push(cloud.replace("GET /api/projects/shop/cards", { json: [] })),
      null,
    ],
  ])("keeps working if a colleague %s", async (_, act, refusal) => {
    use(a);
    // Lets Ann's machine see the card in its normal state before Bob interferes.
    await a.tick();
    use(b);
    if (refusal) await expect(act()).rejects.toThrow(refusal);
    else await act();
    use(a);
    await backfillCloudProjects(a.ctx.config);
    // Drops the board manager, so that the passes can't rely on what it held before.
    await a.ctx.evictBoardManager(slug);
    for (let pass = 0; pass < 2; pass++) await a.tick();
    // Do this after the passes, which have to cope with the wrong responses, and before the
    // project list is read.
    for (const restore of restored) restore();
    expect(isAlive(pid)).toBe(true);
    expect(column()).not.toBe("done");
    // Even if the cloud has lost the project, its board can be read here.
    const cards: Readonly<Card>[] = await (await a.ctx.getBoardManager(slug)).getCards();
    expect(cards.map(({ id }) => id)).toEqual([cardId]);
    expect(await a.ctx.registry.get(slug)).toMatchObject({ cloudSynced: true });
    const [project] = await a.app.project.list();
    // Only the case that removes the project expects true. After a merely empty list, the cloud
    // still has the project, so it must not be marked.
    expect(project?.isUnlisted === true).toBe(!cloud.projects.has(slug));
  });
});
