/*
 * Checks what happens to a card's hours when the card reaches Done: they are sent to a tracker, or
 * a notice on the card says why not. The tests run a real server context against test trackers,
 * whose replies can be replaced to simulate lost or refused requests. A test first calls open,
 * which fills the shared variables, then adds a card, moves it to Done and compares the tracker's
 * entries with the card's notices.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { SessionRecord } from "../../../common/records/session.js";
import type { MarrowbyService, TeamworkService } from "../../../test/bench/index.js";
import { changeColumn } from "../../agents/cards/change-column.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { openShop, openTrackers, type ShopServer, type Trackers } from "./shop.fixture.js";

let trackers: Trackers;
let marrowby: MarrowbyService;
let teamwork: TeamworkService;
let ctx: ShopServer["ctx"];
let app: ShopServer["app"];
let board: BoardStore;

beforeEach(async () => {
  trackers = await openTrackers();
  ({ marrowby, teamwork } = trackers);
});

const MINUTE = 60_000;

/**
 * Has to run before addWorkedCard, finish or notices, because it sets the ctx, app and board that
 * they use. The trackers must be open by then, since the server's settings contain their URLs.
 */
async function open(options: Parameters<typeof openShop>[1] = {}): Promise<void> {
  ({ ctx, app, board } = await openShop(trackers, options));
}

/** Adds a card in Review whose agent worked 7 minutes in a session of 20. */
async function addWorkedCard(fields: object = {}, session: Partial<SessionRecord> = {}): Promise<string> {
  const input = {
    title: "Homepage",
    prompt: "",
    columnId: "review",
    isolation: "worktree",
    baseRef: "main",
  } as const;
  const { id } = await board.createCard(input);
  // The given fields come last, so a test can replace the 7 minutes as well as add a ticket.
  await board.updateCard(id, { totalTimeMs: 7 * MINUTE, ...fields });
  const sessions = await ctx.getSessionManager("shop");
  const record = await sessions.create(id, "/nowhere", 0);
  const startedAt = new Date(Date.now() - 20 * MINUTE).toISOString();
  const timeLogDraft = { description: "Built it\nTested it", tagIds: [1], updatedAt: startedAt };
  // The overrides are spread last, so passing timeLogDraft as undefined removes the default draft
  // and its tags.
  await sessions.writeSessions({ [id]: { ...record, startedAt, timeLogDraft, ...session } });
  return id;
}

async function finish(cardId: string): Promise<void> {
  await changeColumn(ctx, { slug: "shop", cardId, toColumnId: "done" });
  // Moving the card only starts the logging, which goes on in the background. Without this wait,
  // the checks could run before an entry or a notice exists.
  await Promise.all([ctx.timeAutoLog.idle(), ctx.ticketSync.idle()]);
}

const notices = () => app.marrowby.ticketSyncNotices({ slug: "shop" });

describe("the time of a card in Done", () => {
  it("is logged on its ticket once, whatever happens to the responses and the card", async () => {
    await open({ connected: ["marrowby"] });
    marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "", status: "Planned" });
    const id = await addWorkedCard({ marrowbyIssueKey: "SHOP-7" });
    // The tracker stores the entry but its response is lost, so the server sees a failure although
    // the time has arrived.
    marrowby.replace("POST /api/v1/integration/time-entries", { drop: true, isDone: true, times: 1 });
    await finish(id);
    expect((await notices())[id]).toMatchObject({
      kind: "time",
      message: expect.stringMatching(/^Time was not logged to SHOP-7: Could not reach Marrowby/),
    });

    // Two more trips to Done: the lost entry has to be settled without a duplicate, and after that
    // nothing may be sent again.
    for (const _ of [1, 2]) {
      await board.moveCard(id, "review");
      await finish(id);
    }
    // The 7 minutes worked arrive as 600 seconds, which is 10 minutes, and not as the 20 minutes
    // that the session lasted. The array must match in length too, so a second entry would fail
    // here.
    expect(marrowby.entries).toMatchObject([
      {
        issue_key: "SHOP-7",
        duration_seconds: 600,
        description: "Built it\n- Tested it",
        tag_ids: [1],
        source: { card_id: id, agent: "claude" },
      },
    ]);
    // Three moves to Done make two requests: the one whose response was lost and one more.
    expect(marrowby.requestsTo("POST /api/v1/integration/time-entries")).toHaveLength(2);
    expect(await notices()).toEqual({});
  });

  // In the first case the message is about the missing tags and not the tracker's 422 reply. In
  // the second, the text for the issue_key field is shown instead of the general "Wrong."
  it.each<[string, object, Partial<SessionRecord>, string]>([
    [
      "without tags",
      { marrowbyIssueKey: "SHOP-7" },
      { timeLogDraft: undefined },
      "Time was not logged to SHOP-7: the session left no tags. Log it from the card.",
    ],
    [
      "of a ticket that is gone",
      { marrowbyIssueKey: "SHOP-8" },
      {},
      "Time was not logged to SHOP-8: No such ticket.",
    ],
  ])("is reported on the card if it can't be logged: %s", async (_, card, session, message) => {
    await open({ connected: ["marrowby"] });
    const error = { message: "Wrong.", errors: { issue_key: ["No such ticket."] } };
    marrowby.replace("POST /api/v1/integration/time-entries", { status: 422, json: { error } });
    const id = await addWorkedCard(card, session);
    await finish(id);
    expect((await notices())[id]?.message).toContain(message);
    expect((await board.getCard(id))?.notes).toContain(message);
    expect(marrowby.entries).toEqual([]);
  });

  it("isn't logged while we can't tell which tracker it belongs to", async () => {
    const workersUrl = "http://127.0.0.1:1";
    process.env.VOXBURY_API_TOKEN = "brain-token";
    const cloud = { enabled: true, workersUrl, mcpTransport: "http" };
    // openShop links the project to Teamwork, so there is a tracker that could take the hours.
    // They must still stay out of it while the other link is unknown.
    await open({ connected: ["marrowby", "teamwork"], settings: { cloud } });
    const id = await addWorkedCard();
    await finish(id);
    const reason = "Time was not logged: the project's Marrowby link could not be read from Voxbury";
    expect((await notices())[id]?.message).toContain(reason);
    expect(teamwork.entries).toEqual([]);
    delete process.env.VOXBURY_API_TOKEN;
  });

  it("is logged on the Teamwork task, which is completed and reassigned in any order", async () => {
    await open({ project: { teamworkDoneAssigneeIds: [2] } });
    const id = await addWorkedCard({ teamworkTicketId: 700 });
    teamwork.tasks.set(700, {
      ...{ id: 700, title: "Homepage", description: "", tasklistId: 50 },
      ...{ assignees: [5], stageId: null, isComplete: false },
    });
    await app.board.moveCard({ slug: "shop", cardId: id, toColumnId: "done" });
    await ctx.timeAutoLog.idle();
    // Polls because the reassignment isn't covered by the wait for timeAutoLog above.
    await expect.poll(() => teamwork.tasks.get(700)?.assignees).toContain(2);
    expect(teamwork.tasks.get(700)).toMatchObject({ isComplete: true, stageId: 33 });
    expect(teamwork.tasks.get(700)?.assignees).not.toContain(5);
    expect(teamwork.entries).toMatchObject([{ taskId: 700, hours: 0, minutes: 10, userId: 1, isUtc: true }]);
  });

  it("isn't sent again if Teamwork may have it, and the card says so", async () => {
    await open();
    const id = await addWorkedCard();
    teamwork.replace("POST /projects/api/v3/projects/*/time.json", { drop: true, isDone: true });
    // With the list of entries unavailable too, the server can't find out whether the first
    // request arrived. It then has to keep the notice and not risk a duplicate.
    teamwork.replace("GET /projects/api/v3/projects/*/time.json", { status: 503 });
    await finish(id);
    const message =
      "Time was not logged to Teamwork: Teamwork did not answer, so the entry may be there already.";
    expect((await notices())[id]).toMatchObject({ message });
    await board.moveCard(id, "review");
    await finish(id);
    expect(teamwork.entries).toHaveLength(1);
    expect((await notices())[id]).toMatchObject({ message });
  });

  it("isn't logged again if the user has logged it", async () => {
    await open({ connected: ["marrowby"] });
    const id = await addWorkedCard({ marrowbyIssueKey: "SHOP-7" });
    // This send contacts no tracker, so just the record of logged hours changes. It names Teamwork
    // although the card has a ticket elsewhere: hours logged in one tracker must not go to
    // another.
    await ctx.timeAutoLog.logByHand("shop", id, { destination: "teamwork", send: async () => undefined });
    await finish(id);
    expect(marrowby.entries).toEqual([]);
    expect(await notices()).not.toHaveProperty([id, "kind"], "time");
  });
});
