/*
 * Checks the board's calls about designs against a board from the fixture. The first test is about
 * which cards are handed over for copying and what the caller gets back; the copying itself is
 * answered with a prepared result. The second is about what publishing and showcase calls say
 * while the organization lacks the feature.
 */
import { expect, it, vi } from "vitest";
import { backfillDnaDesigns } from "../../sites/repo/backfill-designs.js";
import { openBoard } from "./board.fixture.js";

// With `spy`, the module keeps its real functions but records their calls, so a test can replace
// one answer and read the arguments.
vi.mock("../../sites/repo/backfill-designs.js", { spy: true });

const slug = "shop";

it("copies the published designs of cards into the shared repository", async () => {
  const { call, ctx, board, add } = await openBoard();
  await expect(call.resyncDnaRepo()).rejects.toThrow("Vediza DAV project not found.");
  await ctx.registry.rename(slug, "Vediza DAV");
  const published = await add("One");
  await add("Two");
  // The preview address alone makes a card count as published. The noted sync failure doesn't keep
  // it from being handed over again.
  await board.updateCard(published, {
    previewUrl: "https://x.test",
    dnaSyncFailure: { code: "git-failed", reason: "", at: "" },
  });
  const results = [{ cardId: published, title: "One", copied: true, repoPath: "clients/a/b" }];
  vi.mocked(backfillDnaDesigns).mockResolvedValueOnce({ backfilled: 1, results });
  expect(await call.resyncDnaRepo()).toEqual({ backfilled: 1, results });
  expect(vi.mocked(backfillDnaDesigns).mock.lastCall?.[0].map(({ id }) => id)).toEqual([published]);
});

it("publishes nothing if the organization hasn't set this up", async () => {
  const { call, add } = await openBoard();
  const cardId = await add("One");
  const notSetUp = { code: "PRECONDITION_FAILED", message: "Your organization hasn't set this up yet." };
  // These are functions, so that each call starts only when its rejection is awaited.
  for (const attempt of [
    () => call.publishPreview({ slug, cardId }),
    () => call.addShowcaseEntry({ url: "https://x.test" }),
    () => call.regenerateShowcase(),
    () => call.removeShowcaseEntries({ urls: ["https://x.test"] }),
  ]) {
    await expect(attempt()).rejects.toMatchObject(notSetUp);
  }
  // A wrong card or project is reported as such even without the feature.
  await expect(call.publishPreview({ slug, cardId: "none" })).rejects.toThrow('Card "none" not found');
  await expect(call.publishPreview({ slug: "gone", cardId })).rejects.toThrow('Project "gone" not found');
  expect(await call.nextClientVersion({ clientSlug: "Not a slug" })).toEqual({ version: 1 });
  expect(await call.dnaDesigns()).toMatchObject({ designs: [], reason: expect.any(String) });
});
