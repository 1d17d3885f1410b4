import { describe, expect, it, vi } from "vitest";
import { openTeamCloud } from "../../../test/bench/index.js";
import { backfillDnaDesigns } from "../../sites/repo/backfill-designs.js";
import { openBoard } from "./board.fixture.js";

vi.mock("../../sites/repo/backfill-designs.js", { spy: true });

const slug = "shop";

describe("resolveFeedbackCard", () => {
  it("uses the column for it, or adds one at the end", async () => {
    const { call, board, add, columnOf } = await openBoard();
    const [first, second] = [await add("One"), await add("Two")];
    const { columnId } = await call.resolveFeedbackCard({ slug, cardId: first });
    expect((await board.getColumns()).at(-1)).toMatchObject({ id: columnId, title: "Resolved", position: 4 });
    await board.renameColumn(columnId, "RESOLVED");
    expect(await call.resolveFeedbackCard({ slug, cardId: second })).toEqual({ columnId });
    expect([await columnOf(first), await columnOf(second)]).toEqual([columnId, columnId]);
  });

  it.each([
    ["several threads", { reviewThreads: [{ threadId: "a" }, {}, { threadId: "b" }] }, ["a", "b"]],
    ["one thread", { reviewThread: { threadId: "a" } }, ["a"]],
    ["a thread that leads elsewhere", { reviewThread: { threadId: ".." } }, []],
  ])("closes %s of the client's review", async (_, data, threads) => {
    const cloud = await openTeamCloud();
    cloud.handle("PATCH /api/review-comments/*", () => ({ json: {} }));
    const { call, board, add } = await openBoard({ cloud });
    const cardId = await add("One");
    await board.updateCard(cardId, { notes: `${JSON.stringify(data)}\n\n**Claude:** Done` });
    await call.resolveFeedbackCard({ slug, cardId });
    expect(cloud.requests.map(({ path, body }) => [path, body])).toEqual(
      threads.map((id) => [`/api/review-comments/${id}`, { status: "resolved" }]),
    );
  });
});

it("brings what the cards of the designs have published into the shared repository", async () => {
  const { call, ctx, board, add } = await openBoard();
  await expect(call.resyncDnaRepo()).rejects.toThrow("Vediza DAV project not found.");
  await ctx.registry.rename(slug, "Vediza DAV");
  const published = await add("One");
  await add("Two");
  await board.updateCard(published, {
    previewUrl: "https://x.test",
    dnaSyncFailure: { code: "git-failed", reason: "", at: "" },
  });
  const results = [{ cardId: published, title: "One", copied: true, repoPath: "clients/a/b" }];
  vi.mocked(backfillDnaDesigns).mockResolvedValueOnce({ backfilled: 1, results });
  expect(await call.resyncDnaRepo()).toEqual({ backfilled: 1, results });
  expect(vi.mocked(backfillDnaDesigns).mock.lastCall?.[0].map(({ id }) => id)).toEqual([published]);
});

it("publishes nothing while the organization has not set it up", async () => {
  const { call, add } = await openBoard();
  const cardId = await add("One");
  const notSetUp = { code: "PRECONDITION_FAILED", message: "Your organization hasn't set this up yet." };
  for (const attempt of [
    () => call.publishPreview({ slug, cardId }),
    () => call.addShowcaseEntry({ url: "https://x.test" }),
    () => call.regenerateShowcase(),
    () => call.removeShowcaseEntries({ urls: ["https://x.test"] }),
  ]) {
    await expect(attempt()).rejects.toMatchObject(notSetUp);
  }
  await expect(call.publishPreview({ slug, cardId: "none" })).rejects.toThrow('Card "none" not found');
  await expect(call.publishPreview({ slug: "gone", cardId })).rejects.toThrow('Project "gone" not found');
  expect(await call.nextClientVersion({ clientSlug: "Not a slug" })).toEqual({ version: 1 });
  expect(await call.dnaDesigns()).toMatchObject({ designs: [], reason: expect.any(String) });
});
