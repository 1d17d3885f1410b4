/*
 * Checks how stored agent output is turned into plans and proposals, mostly by feeding in values
 * of the wrong shape and comparing what comes back. The plan cases go through `readPlan` and cover
 * misplaced types, empty input and addresses that must be dropped. The others call `readProposal`,
 * `looseNumber` and `looseText` directly, because plans and proposals rest on the same loose
 * reading.
 */
import { expect, it } from "vitest";
import { looseNumber, looseText } from "../loose-values.js";
import { readProposal } from "./proposal.js";
import { hasPlan, readPlan } from "./read-plan.js";

it("returns a complete plan, whatever the agent wrote", () => {
  const plan = readPlan({
    title: 2026,
    positioning: "First",
    executiveSummary: ["One.", "Two."],
    personas: "Busy parents",
    differentiators: { title: "Fast", description: 3 },
    kpis: [null, { metric: "Leads", target: 90 }, "10 calls"],
    timeline: [{ phase: "Build", milestones: "Ads" }],
    channels: {
      social: { platforms: "Instagram", samplePosts: [1, { odd: true }, "Hi"] },
      email: "Weekly",
      seo: null,
    },
    contentCalendar: 7,
    budget: "$10k",
    keywordStrategy: null,
  });
  // Text given in place of a record lands in that record's main field, so "Busy parents" becomes a
  // name and "10 calls" a target. The null in `kpis` and the object in `samplePosts` leave no
  // entry behind.
  expect(plan).toMatchObject({
    title: "2026",
    executiveSummary: "One. Two.",
    personas: [{ name: "Busy parents", description: "", needs: "" }],
    differentiators: [{ title: "Fast", description: "3" }],
    kpis: [
      { metric: "Leads", target: "90" },
      { metric: "", target: "10 calls" },
    ],
    timeline: [{ phase: "Build", duration: "", milestones: ["Ads"] }],
    channels: {
      social: { strategy: "", platforms: ["Instagram"], samplePosts: ["1", "Hi"] },
      email: { strategy: "Weekly", campaigns: [] },
    },
    contentCalendar: [{ theme: "7" }],
    budget: { total: "$10k", allocation: [] },
    keywordStrategy: { approach: "", clusters: [] },
    funnel: [],
  });
  // `toMatchObject` ignores extra fields, so the absent channel needs its own check.
  expect(plan.channels.seo).toBeUndefined();
  for (const nothing of [undefined, null, "", [], {}]) {
    expect(readPlan(nothing)).toMatchObject({ title: "", personas: [], channels: {}, creativeAssets: [] });
    expect(readPlan(nothing).budget).toBeUndefined();
    expect(hasPlan(nothing)).toBe(false);
  }
});

it("returns only addresses that a page may load", () => {
  // Only `closeVideoUrl` is a web address. It keeps its capitals and loses the space at its end,
  // while the relative "/plan" is dropped like the other schemes.
  const addresses = {
    heroImageUrl: "javascript:alert(1)",
    heroVideoUrl: "data:text/html,x",
    closeVideoUrl: "HTTPS://a.test/x.mp4 ",
    landingUrl: "/plan",
  };
  const logo = "https://a.test/logo.png";
  const plan = readPlan({
    ...addresses,
    channels: { paid: { strategy: "x", imageUrl: "file:///etc/passwd" } },
    creativeAssets: [{ url: "blob:x" }, { url: logo, iabSize: "300x250" }],
    portal: { preparedFor: "A", clientLogoUrl: logo, accent: "red;}" },
  });
  expect(plan).toMatchObject({
    closeVideoUrl: "HTTPS://a.test/x.mp4",
    creativeAssets: [{ url: logo }],
    portal: { clientLogoUrl: logo, accent: undefined },
  });
  for (const address of [
    plan.heroImageUrl,
    plan.heroVideoUrl,
    plan.landingUrl,
    plan.channels.paid?.imageUrl,
  ]) {
    expect(address).toBeUndefined();
  }
});

it("keeps a proposal's rows without a name", () => {
  expect(readProposal(undefined)).toBeNull();
  expect(readProposal({ packages: [{ name: "" }], market: { competitors: [{ name: "A" }] } })).toMatchObject({
    overview: { promotion: "", locations: [] },
    packages: [{ name: "", inclusions: [] }],
    market: { competitors: [{ name: "A", rate: "" }] },
    creative: { approach: "" },
  });
});

// A text with two decimal points gives null, not the number at its start.
it.each([
  ["$1,200", 1200],
  [3.5, 3.5],
  ["-4 %", -4],
  ["none", null],
  ["1.2.3", null],
  [Number.NaN, null],
  [null, null],
])("reads the number in %j", (value, expected) => {
  expect(looseNumber(value)).toBe(expected);
});

// Full sentences are joined by a space in the first test, but here the entries don't all end a
// sentence, so commas separate them.
it("joins a list that should be one text", () => {
  expect([looseText(["SMB", "US"]), looseText({}), looseText(["One.", 2])]).toEqual([
    "SMB, US",
    "",
    "One., 2",
  ]);
});
