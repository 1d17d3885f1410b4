/*
 * Resolves cards through the API and checks two effects: the column a card ends up in, and the
 * requests that reach the team cloud. The second group of tests varies the JSON in a card's notes,
 * because the thread ids to close are read from there.
 */
import { describe, expect, it } from "vitest";
import { openTeamCloud } from "../../../test/bench/index.js";
import { openBoard } from "../../api/board/board.fixture.js";

const slug = "shop";

describe("resolveFeedbackCard", () => {
  it('uses the column "Resolved", or adds it at the end', async () => {
    const { call, board, add, columnOf } = await openBoard();
    const [first, second] = [await add("One"), await add("Two")];
    const { columnId } = await call.resolveFeedbackCard({ slug, cardId: first });
    // The board had four columns at positions 0 to 3, so the added one gets position 4.
    expect((await board.getColumns()).at(-1)).toMatchObject({ id: columnId, title: "Resolved", position: 4 });
    // Titles are compared in lower case, so the renamed column must be used again instead of a
    // second one being added.
    await board.renameColumn(columnId, "RESOLVED");
    expect(await call.resolveFeedbackCard({ slug, cardId: second })).toEqual({ columnId });
    expect([await columnOf(first), await columnOf(second)]).toEqual([columnId, columnId]);
  });

  it.each([
    ["a whole review", { feedbackId: "f1", reviewThreadIds: ["a", "b"] }, ["a", "b"]],
    ["several threads", { reviewThreads: [{ threadId: "a" }, {}, { threadId: "b" }] }, ["a", "b"]],
    ["one thread", { reviewThread: { threadId: "a" } }, ["a"]],
    ["a thread that leads elsewhere", { reviewThread: { threadId: ".." } }, []],
  ])("closes %s of the client's review", async (_, data, threads) => {
    const cloud = await openTeamCloud();
    cloud.handle("PATCH /api/review-comments/*", () => ({ json: {} }));
    const { call, board, add } = await openBoard({ cloud });
    const cardId = await add("One");
    // Text after the JSON must not hide the thread ids.
    await board.updateCard(cardId, { notes: `${JSON.stringify(data)}\n\n**Claude:** Done` });
    await call.resolveFeedbackCard({ slug, cardId });
    // For the id ".." the list is empty: no request may be sent at all.
    expect(cloud.requests.map(({ path, body }) => [path, body])).toEqual(
      threads.map((id) => [`/api/review-comments/${id}`, { status: "resolved" }]),
    );
  });
});
