import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { filePlace } from "../../../test/bench/index.js";
import { validateDeployRecord } from "./deploy-record.js";
import { deployedPageLinks, settleWordpressDeploy } from "./settle-deploy.js";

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

describe("validateDeployRecord", () => {
  it.each([
    ["{", "is not JSON"],
    ["null", "has no siteUrl"],
    [{ ...record, designId: "", pages: [] }, "has no designId"],
    [{ ...record, pages: [] }, "lists no pages"],
    [{ ...record, pages: [{ source: "a", slug: "a", id: 0 }] }, "has pages without a source, slug and id"],
    [{ ...record, snippets: {} }, "has snippets without a slug and id"],
    [{ ...record, assets: { a: 1 } }, "has no assets"],
  ])("refuses %j", (value, fault) => {
    const text = typeof value === "string" ? value : JSON.stringify(value);
    expect(validateDeployRecord(text)).toBe(`deploy-record.json ${fault}`);
  });

  it("keeps what it doesn't know", () => {
    expect(validateDeployRecord(JSON.stringify(record))).toEqual(record);
  });
});

describe("settleWordpressDeploy", () => {
  const workspacePath = filePlace().root;
  const now = () => new Date(0);
  const finishedAt = "1970-01-01T00:00:00.000Z";
  const settle = (state: "running" | "review" | "failed") =>
    settleWordpressDeploy({ state: "running" }, { state, workspacePath }, now);

  it("waits for the agent, then goes by what it wrote", async () => {
    expect(await settleWordpressDeploy({ state: "done" }, null, now)).toBeNull();
    expect(await settleWordpressDeploy({ state: "running" }, null, now)).toMatchObject({
      state: "failed",
      error: "The deploy's session is gone, so its result is unknown. Deploy again.",
    });
    expect(await settle("running")).toBeNull();
    expect(await settle("review")).toMatchObject({
      error: "The deploy finished without writing deploy-record.json. Open its card to see what happened.",
    });
    const path = join(workspacePath, "deploy-record.json");
    writeFileSync(path, "{}");
    expect(await settle("review")).toEqual({
      state: "failed",
      error:
        "The deploy finished, but deploy-record.json has no siteUrl. Open its card to see what happened.",
      finishedAt,
    });
    writeFileSync(path, JSON.stringify(record));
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
  const deploy = { mode, record, publishUrl, siteUrl: `${siteUrl}/`, changedPages: changedPages?.slice() };
  const links = deployedPageLinks(deploy);
  expect(links.map(({ name }) => name)).toEqual(names);
  expect(links.at(-1)).toEqual({
    name: "about.html",
    sourceUrl: "https://designs.example/s/v1/about.html",
    liveUrl: "https://acme.example/about/",
  });
});
