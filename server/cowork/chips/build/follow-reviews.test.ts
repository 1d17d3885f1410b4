/*
 * Runs followReviews against the item store of a sandboxed server context and a hand-made
 * registry, to check that a verdict marks the item unread just once and keeps its other links.
 */
import { expect, it } from "vitest";
import { defaultConfig } from "../../../../common/records/default-config.js";
import { openSandbox } from "../../../../test/bench/index.js";
import { createServerContext } from "../../../boot/create-server-context.js";
import { followReviews } from "./follow-reviews.js";
import type { Registry } from "./review-status.js";

type Submission = Awaited<ReturnType<Registry["submissions"]>>[number];

it("notifies the author of a chip once about the reviewers' verdict", async () => {
  openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  const items = await ctx.getCoworkerStore();
  // followReviews looks up the review by submittedChipId, so it has to equal the capabilityId
  // below.
  const input = { chipId: "build-your-own", submittedChipId: "haiku" };
  const { id } = await items.create({ type: "chat", title: "A", input, status: "done", links: { kept: 1 } });
  const follow = async (status: string) => {
    const submission: Submission = Object({ capabilityId: "haiku", version: 1, status });
    await followReviews(ctx, { submissions: async () => [submission], list: async () => [] });
    return items.get(id);
  };
  // "submitted" isn't a verdict, so the item gets no reviewedAs and the next call still considers
  // it.
  expect((await follow("submitted"))?.isUnseen).toBeUndefined();
  expect(await follow("rejected")).toMatchObject({
    isUnseen: true,
    links: { kept: 1, reviewedAs: "rejected" },
  });
  await items.see(id);
  // The stored reviewedAs now excludes the item, so the same verdict can't undo see().
  expect((await follow("rejected"))?.isUnseen).toBeUndefined();
});
