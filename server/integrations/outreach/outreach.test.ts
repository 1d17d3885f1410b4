/*
 * Tests the outreach batch from the pasted list to the cards on the board. The first tests call
 * pure functions for parsing, size warnings and sweeps. The last one runs the procedures through
 * the app's caller in a sandbox, and its steps build on each other: the second batch depends on
 * the cards that the first one left.
 */
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { batchSizeWarning, parseProspects } from "./prospects.js";
import { publishPlan } from "./publish-plan.js";

it("reads a pasted list of prospects", () => {
  const { prospects, rejected, duplicates } = parseProspects(
    "www.baker.example., https://baker.example\nhttp://mill.example/shop/\nword, http://[",
  );
  expect(prospects).toEqual([
    { url: "https://www.baker.example", host: "baker.example", slug: "baker" },
    { url: "http://mill.example/shop", host: "mill.example", slug: "mill" },
  ]);
  // Reported as typed. It has the same slug, "baker", as the first entry, which wins.
  expect(duplicates).toEqual(["https://baker.example"]);
  expect(rejected).toEqual([
    { line: "word", reason: "no domain" },
    { line: "http://[", reason: "not a URL" },
  ]);
});

// The counts sit at the edges: 9 is the last size without a warning, 10 the first with the mild
// one and 13 the first with the strong one.
it.each([
  [0, "No usable"],
  [9, ""],
  [10, "Nine is the comfortable batch"],
  [13, "Past about twelve"],
])("warns about %i prospects: %j", (count, part) => {
  expect(batchSizeWarning(count)).toContain(part);
  // Needed for the case of 9, because every string contains the empty string and the check above
  // would pass with any warning.
  expect(batchSizeWarning(count) === "").toBe(part === "");
});

it("republishes everything in small sweeps", () => {
  const slugs = Array.from({ length: 12 }, (_, index) => `s${index}`);
  // Only the last 3 of 12 slugs changed, so the note counts 9 unchanged ones, while the sweeps
  // still cover all 12 as 5, 5 and 2.
  const { sweeps, note } = publishPlan({ slugs, changed: slugs.slice(9) });
  expect(sweeps.map(({ length }) => length)).toEqual([5, 5, 2]);
  expect(note).toMatch(/^Republishing all 12, including 9 that/);
  expect(publishPlan({ slugs, changed: slugs }).note).toBe("");
});

it("creates one card for each prospect once all questions are answered", async () => {
  openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  const app = createAppCaller(ctx);
  await ctx.registry.add("", "Outreach");
  const answers = {
    prospects: "baker.example\nmill.example",
    sender: "Ann",
    mailbox: "ann@agency.example",
    credibilityHook: "We live next door.",
    previewHost: "https://preview.example/",
  };
  // The slug names the project that was just added as "Outreach".
  const column = { slug: "outreach", columnId: "backlog" };
  // The disclaimer is left out on purpose. The plan reports it as missing, while creating the
  // batch with the same answers throws.
  expect(await app.outreach.plan(answers)).toMatchObject({ ready: false, missing: [{ key: "disclaimer" }] });
  await expect(app.outreach.createBatch({ ...answers, ...column })).rejects.toThrow(
    "Answer these first: Disclaimer",
  );
  const batch = await app.outreach.createBatch({ ...answers, ...column, disclaimer: "A draft." });
  expect(batch).toMatchObject({ expected: 2, allCreated: true, failed: [] });
  const [card] = await (await ctx.getBoardManager("outreach")).getCards("backlog");
  // No base was passed, so "main" comes from the fallback in createBatch.
  expect(card).toMatchObject({ title: "baker.example · outreach", baseRef: "main" });
  // The preview host was given with a trailing slash, and the address must still have just one
  // there.
  expect(card?.prompt).toContain("Publishes to: https://preview.example/baker/v1/");
  // The response got lost, and the user tries again.
  const again = { ...answers, ...column, disclaimer: "A draft.", prospects: "mill.example\nnew.example" };
  // Only "mill.example" was in the first batch, so it is reported as existing and no second card
  // is made for it.
  expect(await app.outreach.createBatch(again)).toMatchObject({
    existing: ["mill.example"],
    created: [{ host: "new.example" }],
  });
});
