/*
 * Tests how a WordPress deploy is judged once its agent rests: whether its record is valid, which
 * state the deploy then takes, and which page links follow from it. All three groups share one
 * valid record and vary it. The settling test works on a real folder, where the record file is
 * first absent, then broken, then valid.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { filePlace } from "../../../test/bench/index.js";
import { validateDeployRecord } from "./deploy-record.js";
import { deployedPageLinks, settleWordpressDeploy } from "./settle-deploy.js";

/**
 * The extra `note` shows that unknown fields survive validation. The two pages cover both link
 * forms, as index.html maps to the design's base address.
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
  // The row without a designId has no pages either, which pins down that the designId is reported
  // first. An id of 0 counts as missing, and a subdomain counts as another site.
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
    // Strings go in as they are, because encoding "{" would turn it into valid JSON.
    const text = typeof value === "string" ? value : JSON.stringify(value);
    expect(validateDeployRecord(text, deploy)).toBe(`deploy-record.json ${fault}`);
  });

  it("keeps what it doesn't know", () => {
    // A leading www and a trailing slash don't make it another site.
    const siteUrl = "https://www.acme.example/";
    expect(validateDeployRecord(JSON.stringify(record), { ...deploy, siteUrl })).toEqual(record);
  });
});

describe("settleWordpressDeploy", () => {
  const workspacePath = filePlace().root;
  const now = () => new Date(0);
  const finishedAt = "1970-01-01T00:00:00.000Z";
  // By default the agent is gone, so a missing or broken record is final.
  const settle = (state: "running" | "review" | "failed", isAlive = false) =>
    settleWordpressDeploy(
      { ...deploy, state: "running" },
      { session: { state, workspacePath }, isAlive: async () => isAlive },
      now,
    );

  it("waits for the agent, then goes by what it wrote", async () => {
    const gone = { session: null, isAlive: async () => false };
    // A deploy that is already settled stays as it is, even if its session is gone.
    expect(await settleWordpressDeploy({ ...deploy, state: "done" }, gone, now)).toBeNull();
    expect(await settleWordpressDeploy({ ...deploy, state: "running" }, gone, now)).toMatchObject({
      state: "failed",
      error: "The deploy's session is gone, so its result is unknown. Deploy again.",
    });
    expect(await settle("running")).toBeNull();
    // It has asked something.
    expect(await settle("review", true)).toBeNull();
    expect(await settle("review")).toMatchObject({
      error: "The deploy finished without writing deploy-record.json. Open its card to see what happened.",
    });
    // The assertions from here on depend on the file that the previous lines left behind.
    const path = join(workspacePath, "deploy-record.json");
    writeFileSync(path, "{");
    // While the agent lives, it may still replace a broken record, so nothing is decided yet.
    expect(await settle("review", true)).toBeNull();
    expect(await settle("review")).toEqual({
      state: "failed",
      error: "The deploy finished, but deploy-record.json is not JSON. Open its card to see what happened.",
      finishedAt,
    });
    writeFileSync(path, JSON.stringify(record));
    // A valid record settles the deploy even though the agent lives, and on the next line even
    // though its session failed.
    expect(await settle("review", true)).toEqual({ state: "done", record, finishedAt });
    expect(await settle("failed")).toEqual({ state: "done", record, finishedAt });
  });
});

it.each([
  ["deploy", undefined, ["index.html", "about.html"]],
  ["update", ["about.html"], ["about.html"]],
  // The engine alone has changed, and with it every page.
  ["update", [], ["index.html", "about.html"]],
] as const)("links the pages that a %s of %j has built", (mode, changedPages, names) => {
  const { publishUrl, siteUrl } = record;
  // The added slash must not end up doubled in the live address. The copy turns the readonly list
  // into the mutable one that the function takes.
  const deploy = { mode, record, publishUrl, siteUrl: `${siteUrl}/`, changedPages: changedPages?.slice() };
  const links = deployedPageLinks(deploy);
  expect(links.map(({ name }) => name)).toEqual(names);
  // about.html comes last in all three cases, so one expectation fits them all.
  expect(links.at(-1)).toEqual({
    name: "about.html",
    sourceUrl: "https://designs.example/s/v1/about.html",
    liveUrl: "https://acme.example/about/",
  });
});
