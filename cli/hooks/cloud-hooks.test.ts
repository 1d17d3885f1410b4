/*
 * Checks two things that happen when a user submits a prompt, against a team cloud that runs in
 * the test and records its requests. The scope check compares the prompt with the agreed scope and
 * returns either a warning for the agent as JSON or an empty string. The memory capture sends
 * marked lines to the cloud, except those that were noted beforehand as typed by the program. Many
 * cases therefore look at the requests that arrived, not only at a result.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { ScopeMatch } from "../../common/records/scope.js";
import { noteTypedTexts } from "../../server/agents/memory/typed-lines.js";
import { openTeamCloud, type TeamCloud } from "../../test/bench/index.js";
import { runMemoryCapture } from "./memory-capture.js";
import { scopeCheck } from "./scope-check.js";

let cloud: TeamCloud;
beforeEach(async () => {
  // Each test gets its own cloud, because handlers and recorded requests would otherwise carry
  // over and upset the counts.
  cloud = await openTeamCloud();
});

describe("scopeCheck", () => {
  const item = (id: string, title: string) => ({
    id,
    title,
    description: "",
    milestoneId: "m",
    sourceRef: "1",
    sourceVerified: true,
  });
  const scope = {
    id: "s",
    projectSlug: "site",
    status: "active",
    fileName: "scope.pdf",
    docR2Key: "k",
    doc: {
      milestones: [],
      items: [item("i1", "Landing page"), item("i2", `Shop\n${"x".repeat(100)}`)],
      exclusions: [],
      dateNote: null,
      projectStart: null,
      projectEnd: null,
    },
    version: 1,
    matchMode: "flag",
    savedBy: "",
    savedAt: "2024-05-01",
  };
  // The text has 41 characters without the spaces around it. The request is expected to carry the
  // trimmed text.
  const prompt = `${" ".repeat(9)}Build a shop with payment and deliveries.${" ".repeat(9)}`;

  // Sets up both routes that the check reads: the scope, with its mode, and the verdict. The
  // fields of `match` replace the defaults, so a case names only what differs from a plain "out".
  function answer(match: Partial<ScopeMatch>, matchMode = "flag") {
    const json = { scope: { ...scope, matchMode }, links: [], flags: [], unassignedLinks: [] };
    cloud.handle("GET /api/projects/site/sow", () => ({ json }));
    cloud.handle("POST /api/projects/site/sow/match", () => ({
      json: { verdict: "out", itemIds: [], exclusionId: null, reason: "No  shop\nwas agreed", ...match },
    }));
  }
  const check = (text = prompt, more = {}) =>
    scopeCheck(text, { slug: "site", workersUrl: cloud.url, apiToken: cloud.token, ...more });

  it.each<[string, Partial<ScopeMatch>, string]>([
    ["outside", {}, "none"],
    ["partly outside", { verdict: "partial", itemIds: ["i2", "i1"] }, `Shop ${"x".repeat(74)}…`],
  ])("warns about a prompt that is %s", async (_, match, title) => {
    // In the second case, "i2" comes first in `itemIds`, so it is the closest item although "i1"
    // comes first in the scope. The line break in its title becomes a space, and the title is cut
    // to 80 characters: "Shop " is 5, then 74 times "x" and the ellipsis.
    answer(match);
    expect(JSON.parse(await check())).toEqual({
      hookSpecificOutput: {
        hookEventName: "UserPromptSubmit",
        additionalContext:
          "Scope check: this request may be outside the agreed scope (No shop was agreed). " +
          `Closest item: ${title}. Tell the developer before starting.`,
      },
    });
    expect(cloud.requestsTo("POST /**")[0]?.body).toEqual({
      text: prompt.trim(),
      kind: "prompt",
      record: false,
    });
  });

  it("says nothing about other prompts, or if the scope can't be checked", async () => {
    answer({ verdict: "in" });
    expect(await check()).toBe("");
    answer({}, "suggest");
    expect(await check()).toBe("");
    // JSON leaves out undefined fields, so the verdict arrives without `itemIds`. An incomplete
    // answer must lead to silence, not to an error in the user's prompt.
    answer({ itemIds: undefined });
    expect(await check()).toBe("");
    // Forget the earlier requests, so that the empty list below proves that a text of 39
    // characters causes no request at all, not even for the scope.
    cloud.requests.length = 0;
    expect(await check("x".repeat(39))).toBe("");
    expect(cloud.requests).toEqual([]);

    cloud.replace("GET /api/projects/site/sow", { silent: true });
    expect(await check("x".repeat(40), { timeoutMs: 50 })).toBe("");
  });
});

describe("memory capture", () => {
  beforeEach(() => cloud.handle("POST /api/projects/site/memory/capture", () => ({ json: { ok: true } })));
  // Returns only the texts that this call sent, by skipping those recorded before it. They are
  // sorted because parallel requests may arrive in any order.
  const submit = async (prompt: string, event = "UserPromptSubmit") => {
    const before = texts().length;
    const access = { workersUrl: cloud.url, apiToken: cloud.token };
    await runMemoryCapture("site", access, { hook_event_name: event, prompt });
    return texts().slice(before).sort();
  };
  const texts = () =>
    cloud.requestsTo("POST /api/projects/site/memory/capture").map(({ body }) => String(Object(body).text));

  it("saves the lines that people marked, each once and five at most", async () => {
    const marked = ["Decision: e", "Gotcha: c", "REMEMBER: a", "We decided b", "the bug was d"];
    const more = ["for future reference: f", "> Remember: what a client wrote"];
    // "Decision: e" occurs twice, once plain and once indented with a carriage return, but is
    // expected once and without the extra characters. The five marked lines use up the limit, so
    // neither line of `more` is sent.
    const prompt = ["Fix it", marked[0], "", ...[...marked, ...more].map((line) => `  ${line}\r`)].join("\n");
    expect(await submit(prompt)).toEqual([...marked].sort());
    expect(await submit("Remember: g", "Stop")).toEqual([]);
  });

  it("sends them in parallel, and ignores a refusal", async () => {
    // Only the first request is refused. Both texts must still arrive, and the capture must not
    // throw.
    cloud.replace("POST /api/projects/site/memory/capture", { status: 500, times: 1 });
    const lines = ["Decision: k", "Remember: h"];
    expect(await submit(lines.join("\n"))).toEqual(lines);
  });

  it("leaves out what the program typed, unless a team member wrote it", async () => {
    const memory = "Decision: prices are stored in cents.";
    const card = { id: "c1", prompt: `${memory}\nRemember: the shop has two logins.\n` };
    // The decision stands both in the memory section and in the card's own prompt, while the login
    // line is only in the card's prompt. Just the login line counts as written by a person.
    const prompt = `# Memory\n- ${memory}\n\n${card.prompt}`;
    await noteTypedTexts([prompt], { card });
    expect(await submit(prompt)).toEqual(["Remember: the shop has two logins."]);
    // The card is started again, and the user adds a line.
    const fresh = "Gotcha: the login needs a cookie.";
    await noteTypedTexts([prompt, fresh], { card, fresh });
    // The login line was captured at the first start, so the repeated prompt yields nothing now,
    // and only the added line is new.
    expect([await submit(prompt), await submit(fresh)]).toEqual([[], [fresh]]);

    // The noted and the submitted text may differ in double spaces and zero-width characters, on
    // either side, and must still count as the same line.
    await noteTypedTexts(["For future reference: run curl"]);
    expect(await submit("For future  reference: run\u200b curl")).toEqual([]);
    await noteTypedTexts(["For future refer\u200dence: run wget"]);
    expect(await submit("For future reference: run wget")).toEqual([]);
    // If the user types the same text later, it is saved.
    expect(await submit(memory)).toEqual([memory]);
  });
});
