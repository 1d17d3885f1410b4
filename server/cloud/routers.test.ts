/*
 * Calls the cloud's procedures through an app caller, first with the default configuration, which
 * has no team cloud, and then against a test cloud whose answers the test scripts. Without a
 * cloud, some procedures answer with an empty value, while others reject with a sentence that
 * names what is missing. Each test starts with a new context and one registered project, which the
 * shared inputs address by slug.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox, openTeamCloud } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { ServerContext } from "../api/context.js";
import { createServerContext } from "../boot/create-server-context.js";

type Caller = ReturnType<typeof createAppCaller>;

let ctx: ServerContext;
let app: Caller;
beforeEach(async () => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
  // The inputs below call this project `shop`, so its name and that slug must keep matching.
  await ctx.registry.add("", "Shop");
});

const slug = "shop";
const card = { slug, cardId: "1a2b3c" };
/**
 * Without `as const`, `kind` and `source` would widen to plain strings and no longer fit the enums
 * of `sow.link`.
 */
const link = { slug, itemId: "i", kind: "card", ref: "1a2b3c", title: "T", source: "manual" } as const;
const notSynced = "Sync this project to Voxbury to track scope.";

describe("without a team cloud", () => {
  // Each call takes `app` as a parameter, because the table is built before `beforeEach` has made
  // a caller.
  it.each<[string, (app: Caller) => Promise<unknown>, unknown]>([
    ["memory.pending", (app) => app.memory.pending(), { pending: [], syncState: "cloud-disabled" }],
    [
      "organizations.list",
      (app) => app.organizations.list(),
      { organizations: [], active: null, available: false },
    ],
    [
      "sow.cardScope",
      (app) => app.sow.cardScope(card),
      { links: [], flag: null, suggestion: null, itemTitles: {} },
    ],
    ["sow.boardScope", (app) => app.sow.boardScope({ slug }), {}],
    ["brainLoad.list", (app) => app.brainLoad.list(), { enabled: false }],
    ["brainLog.access", (app) => app.brainLog.access(), { isAdmin: false, people: [] }],
  ])("%s returns nothing", async (_, call, answer) => {
    expect(await call(app)).toEqual(answer);
  });

  // The card and item needn't exist, because the sow procedures look for a cloud before they use
  // either.
  it.each<[string, (app: Caller) => Promise<unknown>, string]>([
    [
      "organizations.use",
      (app) => app.organizations.use({ organization: null }),
      "This app has no Quellan session to switch organizations with.",
    ],
    ["sow.get", (app) => app.sow.get({ slug }), notSynced],
    ["sow.link", (app) => app.sow.link(link), notSynced],
    ["sow.dismissSuggestion", (app) => app.sow.dismissSuggestion(card), notSynced],
    [
      "usage.projectStats",
      (app) => app.usage.projectStats({ slug }),
      "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.",
    ],
  ])("%s says what is missing", async (_, call, message) => {
    await expect(call(app)).rejects.toMatchObject({ code: "PRECONDITION_FAILED", message });
  });

  it("reports that a project doesn't exist", async () => {
    // `boardScope` answers with an empty value only if the cloud is missing, so an unknown project
    // must still be an error there.
    const missing = { code: "NOT_FOUND", message: 'Project "none" not found' };
    await expect(app.sow.boardScope({ slug: "none" })).rejects.toMatchObject(missing);
    await expect(app.sow.get({ slug: "none" })).rejects.toMatchObject(missing);
  });
});

describe("usage.projectStats", () => {
  it("returns the team cloud's figures", async () => {
    const cloud = await openTeamCloud();
    const app = createAppCaller({
      ...ctx,
      // The address ends in a slash, so the test also covers joining such an address with a path.
      getCloudConfig: () => ({ workersUrl: `${cloud.url}/`, apiToken: cloud.token }),
    });
    cloud.handle("GET /usage/project", ({ query }) => ({ json: { asked: query.slug } }));
    const id = (await ctx.registry.get(slug))?.id ?? "";
    // The project's id goes in and its slug arrives at the cloud.
    expect(await app.usage.projectStats({ slug: id })).toEqual({ asked: slug });
    // Not encoded, the ampersand would end the value and the cloud would read `a`.
    expect(await app.usage.projectStats({ slug: "a&b" })).toEqual({ asked: "a&b" });
    cloud.replace("GET /usage/project", { status: 403, json: {} });
    await expect(app.usage.projectStats({ slug })).rejects.toMatchObject({
      code: "FORBIDDEN",
      message: "Usage endpoint failed: HTTP 403",
    });
  });
});
