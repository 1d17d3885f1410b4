import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { openTeamCloud, type TeamCloud } from "../../test/bench/index.js";
import { DocsCloudClient } from "./docs/docs-cloud-client.js";
import { MemoryCloudClient } from "./memory/memory-cloud-client.js";
import { ScopeClient } from "./scope/scope-client.js";

let cloud: TeamCloud;
let access: { workersUrl: string; apiToken: string };

beforeAll(async () => {
  cloud = await openTeamCloud();
  access = { workersUrl: `${cloud.url}/`, apiToken: cloud.token };
});
beforeEach(() => {
  cloud.requests.length = 0;
});

describe("ScopeClient", () => {
  const route = "GET /api/projects/my%20shop/sow";
  const empty = { scope: null, links: [], flags: [], unassignedLinks: [] };
  const scope = () => new ScopeClient(access, "my shop");

  it("reads a project's scope and asks whether work belongs to it", async () => {
    cloud.replace(route, { json: { ...empty, more: 1 }, times: 1 });
    expect(await scope().get()).toEqual(empty);
    const verdict = { verdict: "out", itemIds: [], exclusionId: null, reason: "No rockets" };
    const work = { text: "Build a rocket", kind: "prompt" as const, record: false };
    cloud.replace("POST /api/projects/my%20shop/sow/match", { json: verdict, times: 1 });
    expect(await scope().match(work)).toEqual(verdict);
    expect(cloud.requests.map(({ body }) => body)).toEqual([undefined, work]);
  });

  it.each([
    ["a server error", { status: 502, json: { error: "No" } }, "refused", "No"],
    ["a cut connection", { drop: true }, "silent", "The team cloud could not be reached."],
    ["a refusal", { status: 409, json: { error: "Taken", cause: "BLOCKED" } }, "refused", "Taken"],
    [
      "a refusal without words",
      { status: 404, json: ["x"] },
      "refused",
      "Voxbury refused the request (HTTP 404).",
    ],
    [
      "an unknown record",
      { json: { ...empty, links: [{ kind: "prompt" }] } },
      "unreadable",
      "The team cloud's answer could not be read.",
    ],
  ])("reports %s", async (_, reply, trouble, message) => {
    cloud.replace(route, { ...reply, times: 1 });
    await expect(scope().get()).rejects.toMatchObject({ trouble, message });
  });

  it("stops when the caller aborts", async () => {
    cloud.replace(route, { delayMs: 2_000, json: empty, times: 1 });
    await expect(scope().get(AbortSignal.timeout(50))).rejects.toThrow("timeout");
  });
});

it("sends texts to the team's memory", async () => {
  const memory = new MemoryCloudClient(access);
  cloud.replace("POST /api/projects/shop/memory/capture", { json: { ok: true }, times: 1 });
  await memory.capture("shop", "decision: blue");
  expect(cloud.requests.at(-1)).toMatchObject({ token: cloud.token, body: { text: "decision: blue" } });
  cloud.replace("POST /api/projects/shop/memory/capture", { status: 502, text: "<html>", times: 1 });
  await expect(memory.capture("shop", "x")).rejects.toMatchObject({
    message: "Memory API error: 502",
    status: 502,
  });
  cloud.replace("POST /api/memory/m1/approve", { text: "<html>Sign in", times: 1 });
  await expect(memory.approve("m1")).rejects.toThrow("The team cloud's answer could not be read.");
});

it.each([
  ["react 18", "react"],
  [" next.js v15.1 ", "next.js"],
  ["vue3", "vue3"],
  ["web 2 print", "web 2 print"],
])("searches for the documentation of %j", async (keyword, name) => {
  cloud.replace("POST /api/docs/resolve", { json: { candidates: [] }, times: 1 });
  expect(await new DocsCloudClient(access).resolve(keyword)).toEqual({ candidates: [] });
  expect(cloud.requests.at(-1)?.body).toEqual({ name });
});
