import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { coreMemory } from "./core-memory.js";
import { MemoryCloudClient, retryWhileOverloaded } from "./memory-cloud-client.js";

let cloud: TeamCloud;
let ctx: ServerContext;
let memory: ReturnType<typeof createAppCaller>["memory"];

beforeEach(async () => {
  openSandbox({ apply: true });
  cloud = await openTeamCloud();
  process.env.VOXBURY_API_TOKEN = cloud.token;
  const config = {
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: `${cloud.url}/`, mcpTransport: "http" as const },
  };
  ctx = createServerContext(config);
  memory = createAppCaller(ctx).memory;
  const { id } = await ctx.registry.add("", "Shop");
  await ctx.registry.updateMeta(id, { cloudSynced: true });
  await ctx.registry.add("", "Local");
});

const asked = () => {
  const { method, path, query } = cloud.requests.at(-1) ?? {};
  return [`${method} ${path}`, query];
};

describe("the memory's procedures", () => {
  it("send the requests that the cloud expects", async () => {
    const entry = { id: "m1", type: "fact", title: "T", body: "B", scope: "project" as const };
    cloud.handle("GET /api/projects/*/memory/*", (_, slug, what) => ({
      json: { memories: [entry], hits: [{ ...entry, title: `${slug} ${what}` }] },
    }));
    const { id } = (await ctx.registry.list())[0] ?? {};
    expect(await memory.search({ slug: id ?? "", query: "tax" })).toMatchObject({
      hits: [{ title: "shop search" }],
      syncState: "ok",
    });
    expect(asked()).toEqual(["GET /api/projects/shop/memory/search", { q: "tax", limit: "8" }]);
    await memory.list({ slug: "shop", type: "fact" });
    expect(asked()).toEqual([
      "GET /api/projects/shop/memory/list",
      { limit: "50", offset: "0", type: "fact" },
    ]);
    const before = cloud.requests.length;
    expect(await memory.search({ slug: "shop", query: "  " })).toEqual({ hits: [], syncState: "ok" });
    expect(await memory.search({ slug: "local", query: "x" })).toEqual({
      hits: [],
      syncState: "project-not-synced",
    });
    expect(cloud.requests).toHaveLength(before);
  });

  it("don't ask another cloud for what only the platform knows", async () => {
    if (ctx.config.cloud) ctx.config.cloud.isPlatform = false;
    cloud.handle("POST /api/memory/*/archive", () => ({ json: { ok: true } }));
    expect(await memory.pending()).toEqual({ pending: [], syncState: "cloud-disabled" });
    expect(await memory.archive({ id: "m1" })).toEqual({ ok: true, syncState: "ok" });
  });

  it.each([
    [404, "NOT_FOUND", "Gone."],
    [409, "CONFLICT", "Gone."],
  ])("pass on a refusal with %i in the cloud's own words", async (status, code, message) => {
    cloud.replace("PATCH /api/memory/*", { status, json: { error: message } });
    await expect(memory.edit({ id: "m1", title: "" })).rejects.toMatchObject({ code, message });
    await expect(memory.edit({ id: "m1" })).rejects.toThrow("title or body is required");
  });

  it.each([
    ["a project's list", "shop"],
    ["the brain's log", null],
  ])(
    "keep what a colleague has corrected during an edit in %s, and refuse to overwrite it",
    async (_, brain) => {
      const entry = {
        id: "m1",
        type: "fact",
        title: "Old",
        body: "Corrected by a colleague",
        scope: "project",
      };
      cloud.handle("GET /api/projects/shop/memory/list", () => ({ json: { memories: [entry] } }));
      cloud.handle("GET /api/brain-log/entries/m1", () => ({ json: { entry, events: [] } }));
      cloud.handle("PATCH /api/memory/m1", ({ body }) => ({
        json: { memory: Object.assign(entry, Object(body)) },
      }));
      const edit = { id: "m1", brain };
      const { memory: stored } = await memory.edit({ ...edit, title: "Better", began: { title: "Old" } });
      expect(stored).toMatchObject({ title: "Better", body: "Corrected by a colleague" });
      expect(cloud.requests.at(-1)?.body).toEqual({ title: "Better" });
      await expect(
        memory.edit({ ...edit, body: "Mine", began: { body: "As it was" } }),
      ).rejects.toMatchObject({
        code: "CONFLICT",
      });
      expect(cloud.requestsTo("PATCH /api/memory/*")).toHaveLength(1);
    },
  );

  it.each([
    [{ json: { requeued: 500, oldest: 1, projects: 2 } }, { outcome: "ok", moreLikely: true, requeued: 500 }],
    [{ json: { requeued: 499, oldest: 1, projects: 2 } }, { outcome: "ok", moreLikely: false }],
    [
      { status: 403, json: {} },
      { outcome: "forbidden", message: "Admin rights are required to requeue stuck episodes." },
    ],
    [
      { status: 502, text: "<html>" },
      { outcome: "error", message: "Memory API error: 502" },
    ],
  ])("report what happened to stuck texts: %j", async (reply, expected) => {
    cloud.replace("POST /api/memory/requeue-stuck", reply);
    expect(await memory.requeueStuck({ slug: "shop" })).toMatchObject(expected);
  });

  it("round minutes down", async () => {
    const oldestPendingAt = Date.now() - 59_000;
    cloud.replace("GET /api/projects/*/memory/backlog", { json: { pending: 1, total: 3, oldestPendingAt } });
    expect(await memory.backlog({ slug: "shop" })).toMatchObject({ failed: 0, oldestPendingMinutes: 0 });
  });
});

it("retries a change only while the cloud is overloaded", async () => {
  const client = new MemoryCloudClient({
    workersUrl: cloud.url,
    apiToken: cloud.token,
    overloadRetryMs: [1, 1, 1],
  });
  cloud.handle("POST /api/memory/*/archive", () => ({ json: { ok: true } }));
  cloud.replace("POST /api/memory/*/archive", {
    status: 503,
    json: { error: "D1 DB is overloaded" },
    times: 2,
  });
  expect(await client.archive("m1")).toEqual({ ok: true });
  expect(cloud.requests).toHaveLength(3);
  let tries = 0;
  const fail = async () => {
    tries += 1;
    throw new Error("no");
  };
  await expect(retryWhileOverloaded(fail, [1, 1])).rejects.toThrow("no");
  expect(tries).toBe(1);
});

it("gives an agent the core memory, or nothing if there is no answer in time", async () => {
  const access = { workersUrl: cloud.url, apiToken: cloud.token };
  cloud.replace("GET /api/projects/*/memory/core", { json: { markdown: "# Shop\n" }, times: 1 });
  expect(await coreMemory("shop", access)).toBe("# Shop\n\n");
  cloud.replace("GET /api/projects/*/memory/core", { silent: true });
  expect(await coreMemory("shop", access)).toBe("");
});
