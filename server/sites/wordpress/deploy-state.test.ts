/*
 * Checks the three steps that turn an agent's record into what the user sees: validating the text,
 * deciding the state of the deploy, and listing links to its pages. All of them start from one
 * valid record, which the cases change in one or two places. No files or agents are involved,
 * because these functions get all facts as arguments.
 */
import { describe, expect, it } from "vitest";
import { validateDeployRecord } from "./deploy-record.js";
import { type DeployFacts, type DeployState, stateOfDeploy } from "./deploy-state.js";
import { deployedPageLinks } from "./page-links.js";

/**
 * Valid in every field, so that each case below fails only for what it changes. `note` isn't in
 * the schema and must survive validation.
 */
const record = {
  siteUrl: "https://acme.example",
  rirorazProfile: "acme",
  designId: "acme__site",
  publishUrl: "https://designs.example/s/v1",
  pages: [
    { source: "index.html", slug: "home", id: 116 },
    { source: "about.html", slug: "about", id: 117 },
  ],
  snippets: [{ slug: "fennick-acme", id: 143 }],
  assets: { "studio-engine.js": "abc" },
  note: "kept",
};

const deploy = { designId: record.designId, siteUrl: record.siteUrl };

describe("validateDeployRecord", () => {
  // Only the first broken field in the schema's order is reported: with an empty `designId` and no
  // pages, it is `designId`. "null" is valid JSON but is treated as an object without fields, so
  // `siteUrl` is the first one missing. An `id` of 0 is refused because ids must be positive.
  it.each([
    ["{", "is not JSON"],
    ["null", "has no siteUrl"],
    [{ ...record, designId: "", pages: [] }, "has no designId"],
    [{ ...record, pages: [] }, "lists no pages"],
    [{ ...record, pages: [{ source: "a", slug: "a", id: 0 }] }, "has pages without a source, slug and id"],
    [{ ...record, snippets: {} }, "has snippets without a slug and id"],
    [{ ...record, assets: { a: 1 } }, "has no assets"],
    [{ ...record, designId: "other" }, "is of another deploy"],
    [{ ...record, siteUrl: "https://shop.acme.example" }, "is of another deploy"],
  ])("refuses %j", (value, fault) => {
    // Strings are passed on as they are, because "{" has to stay broken JSON.
    const text = typeof value === "string" ? value : JSON.stringify(value);
    expect(validateDeployRecord(text, deploy)).toBe(`deploy-record.json ${fault}`);
  });

  it("keeps fields that it doesn't know", () => {
    const siteUrl = "https://www.acme.example/";
    expect(validateDeployRecord(JSON.stringify(record), { ...deploy, siteUrl })).toEqual(record);
  });
});

describe("a deploy", () => {
  const agent = { isAtWork: false, isAlive: false, isPaused: false };
  const atWork = { ...agent, isAtWork: true, isAlive: true };
  const valid = validateDeployRecord(JSON.stringify(record), deploy);

  // The rows also fix the precedence. An agent at work outweighs a record, since it may be
  // changing the site again, and a valid record outweighs a missing card. A pause only means
  // "waiting" while the card is open.
  it.each<[string, Partial<DeployFacts>, DeployState, string?]>([
    ["at work", { agent: atWork }, "running"],
    ["working again, after its record", { agent: atWork, record: valid }, "running"],
    ["with a record", { agent: { ...agent, isAlive: true }, record: valid }, "done"],
    ["whose card is gone with its worktree", { columnId: null, agent: null, record: valid }, "done"],
    ["that has asked something", { agent: { ...agent, isAlive: true } }, "waiting"],
    ["that was paused", { agent: { ...agent, isPaused: true } }, "waiting"],
    ["that was paused, and closed", { agent: { ...agent, isPaused: true }, columnId: "done" }, "failed"],
    ["that never began", { agent: null, columnId: "backlog" }, "failed", "has not started"],
    ["without a session", { agent: null }, "failed", "The deploy's session is gone"],
    ["that wrote nothing", {}, "failed", "without writing deploy-record.json"],
    [
      "that wrote nonsense",
      { record: "deploy-record.json is not JSON" },
      "failed",
      "is not JSON. Open its card",
    ],
  ])("%s", (_, facts, state, error) => {
    // Facts that a row leaves out describe an open card whose agent has ended without a record, so
    // `{}` alone is already a failure.
    const found = stateOfDeploy({ columnId: "in-progress", agent, record: null, ...facts });
    expect(found.state).toBe(state);
    if (error) expect(found.error).toContain(error);
  });
});

it.each([
  ["deploy", undefined, ["index.html", "about.html"]],
  ["update", ["about.html"], ["about.html"]],
  // Only the engine has changed, and that affects every page.
  ["update", [], ["index.html", "about.html"]],
] as const)("links the pages that a %s of %j has built", (mode, changedPages, names) => {
  const { publishUrl, siteUrl } = record;
  // The slash after the address checks that the live link doesn't get two of them. `slice` turns
  // the readonly list of the table into a mutable one.
  const deploy = { mode, record, publishUrl, siteUrl: `${siteUrl}/`, changedPages: changedPages?.slice() };
  const links = deployedPageLinks(deploy);
  expect(links.map(({ name }) => name)).toEqual(names);
  // The source link uses the file name and the live link the slug, so about.html becomes /about/.
  expect(links.at(-1)).toEqual({
    name: "about.html",
    sourceUrl: "https://designs.example/s/v1/about.html",
    liveUrl: "https://acme.example/about/",
  });
});
