/*
 * Runs the chip code against a test cloud and checks what authors and other machines would notice
 * when answers are lost, refused or late. Each test gets a new cloud and a client for it, so no
 * drafts or claims carry over. The tests act through the client or the functions built on it, then
 * compare the results with the registry's state and the requests that the cloud counted.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { ChipDraft } from "../../../common/cowork/chip-package.js";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { findChipId } from "./build/check-package.js";
import { askReviews, reviewOf } from "./build/review-status.js";
import { CapabilityClient } from "./registry/capability-client.js";
import { saveDraft } from "./save-draft.js";
import { startPreviewRun } from "./unattended/preview.js";

let cloud: TeamCloud;
let client: CapabilityClient;
beforeEach(async () => {
  cloud = await openTeamCloud();
  client = new CapabilityClient(cloud.url, cloud.token);
});

/**
 * Describes a new chip without a `baseHash`. `more` is spread last, so a test can turn it into a
 * later save by passing `newChip: false` and the hash of the draft it builds on.
 */
const draftOf = (content: string, more: Partial<ChipDraft> = {}): ChipDraft => ({
  record: { family: "marketing", groupId: null, label: "Plan", description: "Plans." },
  files: [{ path: "SKILL.md", content }],
  sample: { summary: "For a bakery", input: { b: 1, a: [{}] } },
  tools: ["Read"],
  newChip: true,
  ...more,
});

describe("saving a draft", () => {
  it("succeeds if only the response was lost", async () => {
    cloud.registry.drafts.losesNextAnswer = true;
    const first = await saveDraft(client, "plan", draftOf("one"));
    const next = draftOf("two", { newChip: false, baseHash: first.reviewHash, sample: null });
    cloud.registry.drafts.losesNextAnswer = true;
    const second = await saveDraft(client, "plan", next);
    expect(cloud.registry.drafts.open).toMatchObject([{ ...second, files: next.files }]);
    // Two saves make two requests, so a lost response didn't lead to a second upload.
    expect(cloud.requestsTo("PUT /api/capabilities/*/draft")).toHaveLength(2);
  });

  it("fails if the registry refused the draft or never received it", async () => {
    const { reviewHash } = await saveDraft(client, "plan", draftOf("one"));
    // The draft's content is unchanged; only the outdated `baseHash` causes the refusal.
    const stale = draftOf("one", { newChip: false, baseHash: "old" });
    await expect(saveDraft(client, "plan", stale)).rejects.toThrow("This chip changed since you opened it.");
    cloud.replace("PUT /api/capabilities/*/draft", { drop: true });
    const next = draftOf("two", { newChip: false, baseHash: reviewHash });
    await expect(saveDraft(client, "plan", next)).rejects.toThrow();
  });
});

describe("the id of a new chip", () => {
  it("is taken if any other chip has it, in upper or lower case, but never by the chip's own run", async () => {
    cloud.registry.chips.push({ id: "Sow", family: "security", label: "SOW" });
    expect(await findChipId(client, { id: "plan" }, {})).toBe("free");
    expect(await findChipId(client, { id: "sow" }, {})).toEqual({
      problem: "A chip called sow already exists. Ask the Agent to pick another id.",
    });
    await client.saveDraft("plan", draftOf("one"));
    // The unpublished draft alone is enough to take the id.
    expect(await findChipId(client, { id: "plan" }, {})).toHaveProperty("problem");
    const saving = { savingChipId: "plan" };
    expect(await findChipId(client, { id: "plan" }, saving)).toBe("own");
    // With another author on the draft, `savingChipId` no longer proves that the chip is the run's
    // own, but `submittedChipId` still does.
    for (const draft of cloud.registry.drafts.open) draft.author = "somebody";
    expect(await findChipId(client, { id: "plan" }, saving)).toHaveProperty("problem");
    expect(await findChipId(client, { id: "plan" }, { submittedChipId: "plan" })).toBe("own");
  });
});

it("shows authors the status of their chip, even while the cloud doesn't respond", async () => {
  const review = (patienceMs?: number) => reviewOf("plan", askReviews(client), patienceMs);
  const { reviewHash } = await client.saveDraft("plan", draftOf("one"));
  await client.submit("plan");
  expect(await review()).toEqual({ status: "submitted", note: null, publishedVersion: null });
  await client.reject("plan", "Too long.", reviewHash);
  expect(await review()).toEqual({ status: "rejected", note: "Too long.", publishedVersion: null });
  // A rejected version can be submitted again without saving a new draft, and its `reviewHash`
  // stays valid for publishing.
  await client.submit("plan");
  await client.publishVersion("plan", reviewHash);
  const published = { status: null, note: null, publishedVersion: 1 };
  expect(await review()).toEqual(published);
  const asked = cloud.requestsTo("GET /api/capabilities/submissions").length;
  cloud.replace("GET /api/capabilities/submissions", { silent: true });
  // The cloud is silent now, so after 10 ms the author still gets the status from before.
  expect(await review(10)).toEqual(published);
  void askReviews(client);
  // Two calls have asked since the count was taken, yet only one more request is expected: the
  // second call joins the one that is still waiting.
  await expect.poll(() => cloud.requestsTo("GET /api/capabilities/submissions")).toHaveLength(asked + 1);
});

it("releases a preview for all machines if the answer to the claim was lost", async () => {
  const { registry } = cloud;
  registry.chips.push({ id: "plan", family: "marketing", label: "Plan", version: 1, hasSkill: true });
  registry.samples.set("plan", { summary: "For a bakery", input: {} });
  // The claim takes effect although its answer is dropped, so the caller gets an error while the
  // registry holds a claim.
  cloud.replace("POST /api/capabilities/*/preview/claim", { drop: true, isDone: true });
  await expect(startPreviewRun(client, "plan")).rejects.toThrow("could not be reached");
  // Polls, because the release may still be under way when `startPreviewRun` rejects.
  await expect.poll(() => [...registry.claims]).toEqual([]);
});
