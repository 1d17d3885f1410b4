/*
 * Converts review threads to feedback cards through the app caller and checks that the same
 * threads never get two live cards. The first group uses a local board, the second the team board,
 * where a card may be listed without notes or lose them halfway. The last case goes the other way
 * and closes the threads from their card. Tests call forgetFeedbackCards to drop what the server
 * remembers, so that a card has to be found again on the board.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { notesData } from "../../../common/design-link.js";
import { openReviews, REVIEW_BASE } from "./reviews.fixture.js";
import { forgetFeedbackCards } from "./threads-to-card.js";

/**
 * Opened anew before each test, so comments and cards don't carry over.
 */
let site: Awaited<ReturnType<typeof openReviews>>;
beforeEach(async () => {
  site = await openReviews();
});

/** Writes a comment on the design "d1", unless `more` says something else. */
function writeThread(body: string, more: Record<string, unknown> = {}): string {
  // The defaults match the design constant below. Since `more` is spread last, a test can move a
  // comment to another project or version.
  return site.reviews.write({ project_slug: "shop", design_card_id: "d1", version: 2, body, ...more });
}

const design = { projectSlug: "shop", clientSlug: "acme", designCardId: "d1", version: 2 };
const convert = (...threadIds: string[]) =>
  site.app.review.convertThreadsToCard({ threads: threadIds.map((threadId) => ({ ...design, threadId })) });

describe("threads of a design", () => {
  it("make one card that refers to them, even if several people ask and in different order", async () => {
    const [first, second] = [writeThread("Use this logo"), writeThread("Blue")];
    const { id: designCardId } = await (await site.board()).createCard({
      ...{ title: "Shop", prompt: "", columnId: "done", isolation: "worktree", baseRef: "dna-base" },
      ...{ skills: ["frontend-design-engine", "dna"], model: "opus", dangerouslySkipPermissions: true },
    });
    // The comments were written for "d1", before the real card existed, so they are moved to its
    // id.
    for (const comment of site.reviews.comments) comment.design_card_id = designCardId;
    // One thread is named twice and one doesn't exist. Both must disappear, which is why the title
    // below counts 2 items.
    const threads = [first, second, first, "gone"].map((threadId) => ({ ...design, designCardId, threadId }));
    // The page refers to the project by its id.
    const byId = threads.map((thread) => ({ ...thread, projectSlug: site.project.id })).toReversed();
    // Both requests run at the same time, with the project named by slug in one and by id in the
    // other. Exactly one may create the card; the other must report it as deduped.
    const answers = await Promise.all(
      [threads, byId].map((threads) => site.app.review.convertThreadsToCard({ threads })),
    );
    const cards = answers.flatMap(({ cards }) => cards);
    expect(cards.map(({ deduped }) => deduped).sort()).toEqual([false, true]);
    expect(new Set(cards.map(({ cardId }) => cardId)).size).toBe(1);
    const card = await (await site.board()).getCard(cards[0]?.cardId ?? "");
    // The new card has the model and the "dna" skill of the design's card, but not its base branch
    // or its permission to skip prompts.
    expect(card).toMatchObject({
      title: "Client feedback (acme v2): 2 items — Use this logo…",
      prompt: expect.stringContaining(`Design / review: ${REVIEW_BASE}/acme/v2`),
      ...{ skills: ["dna"], model: "opus", isolation: "worktree", baseRef: "main", autoReview: false },
      dangerouslySkipPermissions: false,
    });
    const threadOf = (threadId: string) => ({
      projectSlug: "shop",
      clientSlug: "acme",
      version: 2,
      threadId,
    });
    // The two requests name the threads in opposite orders and either may win, so the ids are
    // compared without regard to order.
    const ids = [first, second].sort();
    const { feedbackIds, reviewThreads, ...notes } = notesData(card?.notes);
    expect(Object(feedbackIds).toSorted()).toEqual(ids);
    expect(reviewThreads).toEqual(expect.arrayContaining(ids.map(threadOf)));
    expect(notes).toMatchObject({ reviewThreadIds: feedbackIds, designLink: { designCardId, version: 2 } });
    // The concurrent requests must not create the column twice either.
    const columns = await (await site.board()).getColumns();
    expect(columns.filter(({ title }) => title === "Client Feedback")).toHaveLength(1);
  });

  it("make a card for each version, and a new one if the first is in the trash", async () => {
    const old = writeThread("Old", { version: 1 });
    const { cards, groupCount } = await site.app.review.convertThreadsToCard({
      threads: [
        { ...design, threadId: writeThread("New") },
        { ...design, version: 1, threadId: old },
      ],
    });
    expect([groupCount, cards.length]).toEqual([2, 2]);
    // The cards follow the order of the request, so the second one belongs to version 1. Once it
    // is in the trash, it no longer counts as the card of its thread.
    await (await site.board()).trashCard(cards[1]?.cardId ?? "");
    const again = await site.app.review.convertToCard({ ...design, version: 1, threadId: old });
    expect(again).toMatchObject({ deduped: false, slug: "shop" });
  });

  it.each([
    [{ threadId: "gone" }, "Review thread(s) not found."],
    [{ projectSlug: "bakery" }, "Join the project bakery from All Projects to make tasks from its requests."],
  ])("are refused with %j", async (more, message) => {
    // This thread belongs to "bakery", so in the second case it does exist and the refusal is
    // about the project that isn't on this machine.
    const threadId = writeThread("Blue", { project_slug: "bakery" });
    // Gives "shop" a comment too, so the first case fails because of the unknown id and not
    // because the design has no comments.
    writeThread("Blue");
    const asked = site.app.review.convertToCard({ ...design, threadId, ...more });
    await expect(asked).rejects.toMatchObject({ message });
  });
});

describe("on a team board", () => {
  it("finds a card that is listed without its notes, or was left without any", async () => {
    const { cards } = await site.joinCloud();
    const [first, second] = [writeThread("Blue"), writeThread("Red")];
    const made = await convert(first);
    forgetFeedbackCards();
    // The list now leaves out the notes, where the thread ids are stored, so the notes in the list
    // can't identify the card.
    site.cloud.handle("GET /api/projects/shop/cards", () => ({
      json: cards.map(({ notes: _, ...card }) => card),
    }));
    expect(await convert(first)).toEqual({ ...made, cards: [{ ...made.cards[0], deduped: true }] });

    // Create a second card and remove its notes, as if a server had been killed before it saved them.
    const { cards: left } = await convert(second);
    forgetFeedbackCards();
    // This is the cloud's own row, not a copy: clearing its notes changes what the server reads,
    // and the last check sees what it writes back.
    const row = cards.find(({ id }) => id === left[0]?.cardId);
    const notes = row?.notes;
    if (row) row.notes = "";
    expect(await convert(second)).toMatchObject({ cards: [{ cardId: left[0]?.cardId, deduped: true }] });
    // Finding the card isn't enough; its notes must be restored exactly.
    expect(row?.notes).toBe(notes);
  });

  it("finds the card of several threads, in whatever order they are chosen again", async () => {
    const { cards } = await site.joinCloud();
    const threads = [writeThread("Blue"), writeThread("Red")];
    const made = await convert(...threads);
    forgetFeedbackCards();
    site.cloud.handle("GET /api/projects/shop/cards", () => ({
      json: cards.map(({ notes: _, ...card }) => card),
    }));
    // Reversing the threads must lead to the same card, even though neither the memory nor the
    // list can tell which threads it holds.
    expect((await convert(...threads.toReversed())).cards).toEqual([{ ...made.cards[0], deduped: true }]);
  });

  it("removes a card that can't store its threads", async () => {
    await site.joinCloud();
    const thread = writeThread("Blue");
    // The card is created first and its threads are saved by this later request, so a refusal here
    // leaves a card without them.
    site.cloud.replace("PUT /api/projects/shop/cards/*", { status: 422, json: { error: "Full" }, times: 1 });
    await expect(convert(thread)).rejects.toThrow("Full");
    const { cards } = await convert(thread);
    expect(cards).toMatchObject([{ deduped: false }]);
    // Only the card of the second attempt may remain outside the trash.
    const shown = (await site.cards()).filter(({ columnId }) => columnId !== "trash");
    expect(shown.map(({ id }) => id)).toEqual([cards[0]?.cardId]);
  });

  it("creates nothing if the board can't be reached", async () => {
    await site.joinCloud();
    // The configuration loses the address of the cloud, while getCloudConfig below still returns a
    // working one. Threads can therefore be read although the board is out of reach.
    site.ctx.config.cloud = { enabled: true, workersUrl: "", mcpTransport: "http" };
    const thread = writeThread("Blue");
    const cloud = { workersUrl: site.cloud.url, apiToken: site.cloud.token };
    site.ctx.getCloudConfig = () => ({ ...cloud });
    await expect(convert(thread)).rejects.toThrow("The team board of shop is out of reach");
  });
});

it("closes all threads of a card that can be closed, and reports why another one stays open", async () => {
  const threads = [writeThread("A"), writeThread("B"), writeThread("C")];
  const [card] = (await convert(...threads)).cards;
  // Removes the comment of thread A, so one of the card's threads no longer exists when the card
  // is resolved.
  site.reviews.comments.shift();
  site.cloud.replace(`PATCH /api/review-comments/${threads[1] ?? ""}`, {
    status: 500,
    json: { error: "Busy" },
  });
  const resolve = () => site.app.board.resolveFeedbackCard({ slug: "shop", cardId: card?.cardId ?? "" });
  expect(await resolve()).toMatchObject({ openRequest: "Busy" });
  // B stays active because its request failed, but C is still closed: one failure must not stop
  // the rest.
  expect(site.reviews.comments.map(({ status }) => status)).toEqual(["active", "resolved"]);
  // Once B's request succeeds, a second attempt has nothing left to report, and the missing thread
  // A isn't reported either.
  site.cloud.replace(`PATCH /api/review-comments/${threads[1] ?? ""}`, { json: {} });
  expect(await resolve()).not.toHaveProperty("openRequest");
});
