/*
 * Sends real HTTP requests to a team cloud on the loopback address, and compares the responses
 * with the state that the cloud object exposes. Tests also change that state directly, such as
 * rows or tokens, and the next request sees the change. Replaced responses imitate trouble for one
 * request, after which the normal routes answer again.
 */
import { describe, expect, it } from "vitest";
import { openTeamCloud, type Replacement, type TeamCloud } from "./index.js";

/**
 * Uses the cloud's own token unless another is given. An undefined body is left out, while an
 * undefined token or limit falls back to its default.
 */
function request(
  cloud: TeamCloud,
  method: string,
  path: string,
  body?: unknown,
  token = cloud.token,
  limitMs = 15_000,
) {
  return fetch(`${cloud.url}/api${path}`, {
    method,
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(limitMs),
  });
}

describe("the team cloud", () => {
  it("stores a board as rows, which tests can read and change", async () => {
    const cloud = await openTeamCloud();
    const project = cloud.addProject("site");
    await request(cloud, "POST", "/projects/site/cards", {
      id: "a b",
      title: "One",
      columnId: "backlog",
      skills: ["x"],
    });
    await request(cloud, "PUT", "/projects/site/cards/a%20b", { columnId: "done" });
    // Requests use columnId and a list of skills, while the row holds column_id and the list as
    // JSON text.
    expect(project.cards).toMatchObject([{ id: "a b", column_id: "done", skills: '["x"]' }]);
    project.cards.push({ id: "c", column_id: "trash" });
    const rest = await request(cloud, "GET", "/projects/site/cards?excludeColumns=trash,review");
    expect(await rest.json()).toMatchObject([{ id: "a b" }]);
    const gone = await request(cloud, "GET", "/projects/site/cards/none");
    expect([gone.status, await gone.json()]).toEqual([404, { error: "Card not found" }]);
    expect(cloud.requestsTo("PUT /api/projects/*/cards/*")).toMatchObject([{ body: { columnId: "done" } }]);
  });

  it("accepts only its own tokens, and stores documents for paths without a route", async () => {
    const cloud = await openTeamCloud();
    const refused = await request(cloud, "GET", "/org-connections", undefined, "old");
    expect([refused.status, await refused.json()]).toEqual([403, { error: "Invalid API token" }]);
    cloud.tokens.add("old");
    expect((await request(cloud, "PUT", "/repos/x/memory", { a: 1 }, "old")).status).toBe(200);
    expect(await (await request(cloud, "GET", "/repos/x/memory")).json()).toEqual({ a: 1 });
    // Nothing was stored under this path, so the fallback route returns undefined and the cloud
    // answers 404.
    expect((await request(cloud, "GET", "/repos/y/memory")).status).toBe(404);
  });

  it.each<[string, Replacement, RegExp, number?]>([
    ["a status", { status: 503, json: { error: "overloaded" } }, /^503 \{"error":"overloaded"\}$/],
    ["a page that is no JSON", { text: "<html>Sign in</html>" }, /^200 <html>/],
    ["a dropped connection", { drop: true }, /fetch failed/],
    ["no answer", { silent: true }, /Timeout/, 300],
    ["a late answer", { delayMs: 5_000, json: [] }, /Timeout/, 300],
  ])("sends %s instead of one response", async (_, reply, expected, limitMs) => {
    const cloud = await openTeamCloud();
    // The use is counted when the request arrives, so a read that times out spends it too.
    cloud.replace("GET /api/projects", { ...reply, times: 1 });
    // Turns a failed fetch into text, so that one pattern can check responses and errors alike.
    const read = (limit?: number) =>
      request(cloud, "GET", "/projects", undefined, cloud.token, limit).then(
        async (answer) => `${answer.status} ${await answer.text()}`,
        String,
      );
    expect(await read(limitMs)).toMatch(expected);
    expect(await read()).toBe("200 []");
  });
});
