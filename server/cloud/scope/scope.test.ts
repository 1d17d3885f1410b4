/*
 * Runs the scope feature through the app's own API, with a data folder, a team cloud and an agent
 * from the test bench. Before each test the setup creates a project with a saved scope and
 * registers it in the cloud. Tests steer the cloud by changing the shared scope object or by
 * replacing a reply, then call the API or the card functions. They check what the user would see
 * as well as which requests were sent, because a repeated or needless request is a failure here
 * too.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { ScopeDocument } from "../../../common/records/scope.js";
import {
  agentLog,
  type CloudScope,
  makePdf,
  newCloudScope,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  savedScope,
  steerAgent,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getScopeSuggestionsPath } from "../../store/paths.js";
import { readTokensOfConfig } from "../../store/tokens/keychain.fixture.js";
import { matchCardToScope, scopeSummary, traceCommits, tracePullRequest } from "./card-scope.js";

/**
 * Has to equal the slug that the registry derives from the name "Shop" in the setup below, because
 * updateMeta and the cloud's scope are addressed by it.
 */
const slug = "shop";
/**
 * Two items in one phase without dates, so that a card can belong to more than one item and no
 * phase is late.
 */
const doc: ScopeDocument = {
  milestones: [
    { id: "m", name: "M", startWeek: null, endWeek: null, start: null, due: null, sourceRef: "§1" },
  ],
  items: ["a", "b"].map((id) => ({
    id,
    title: `Item ${id}`,
    description: "",
    milestoneId: "m",
    sourceRef: "§1",
    sourceVerified: true,
  })),
  exclusions: [],
  ...{ dateNote: null, projectStart: null, projectEnd: null },
};

let sandbox: Sandbox;
let cloud: TeamCloud;
let scope: CloudScope;
let app: ReturnType<typeof createAppCaller>;
let ctx: ServerContext;

// The order matters. The sandbox supplies the data folder, the cloud has to be open before its URL
// and token can go into the config, and the config must be on disk before the tokens are read from
// it. The project has to exist before it is marked as synced.
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
  cloud = await openTeamCloud();
  const config = {
    ...defaultConfig(),
    cloud: { enabled: true, workersUrl: cloud.url, apiToken: cloud.token, mcpTransport: "http" as const },
  };
  mkdirSync(sandbox.dataDir, { recursive: true });
  writeFileSync(join(sandbox.dataDir, "config.json"), JSON.stringify(config));
  await readTokensOfConfig();
  ctx = createServerContext(config);
  app = createAppCaller(ctx);
  await ctx.registry.add("", "Shop");
  await ctx.registry.updateMeta(slug, { cloudSynced: true });
  // The cloud gets this same object, not a copy. A test can therefore set scope.match or
  // scope.status later and read scope.links to see what was saved.
  scope = { ...newCloudScope(), scope: savedScope(slug, doc) };
  cloud.scopes.set(slug, scope);
});

/**
 * A function, because the cloud is assigned anew before each test and does not exist yet when this
 * line runs.
 */
const access = () => ({ workersUrl: cloud.url, apiToken: cloud.token });
/**
 * The prompt is deliberately longer than the text that is sent for matching.
 */
const card = (cardId: string) => ({ slug, cardId, title: "Pay", prompt: "x".repeat(3_000), ...access() });
/**
 * The bodies of all match requests so far. Their number shows whether a card was compared again or
 * skipped.
 */
const matches = () => cloud.requestsTo("POST /api/projects/*/sow/match").map(({ body }) => body);

describe("sow.extract", () => {
  // The phase has week numbers but no dates, so the dates must be calculated from the project
  // start. The second item cites a section that the PDF does not contain.
  const answer = {
    milestones: [
      { id: "M1", name: "Build", startWeek: 3, endWeek: 6, start: null, due: null, sourceRef: "§1 Build" },
    ],
    items: ["§2.1 Shop, p. 3", "§9.9 Rocket"].map((sourceRef, index) => ({
      ...{ id: `S${index}`, title: "T", description: "", milestoneId: "M1", sourceRef },
    })),
    exclusions: [],
    dateNote: null,
  };

  it("reads a contract with an agent that has no tools, and saves what the user accepted", async () => {
    steerAgent(sandbox.agentDir, {
      printAnswers: [{ match: "statement of work", answer: JSON.stringify(answer) }],
    });
    // The middle page is empty. It is missing from the text, but the last page keeps its number 3,
    // so page references still fit the PDF.
    const base64 = makePdf(["1 Build", "", "2.1 Shop"]).toString("base64");
    const upload = { kind: "pdf" as const, fileName: "SOW.PDF", base64 };
    const draft = await app.sow.extract({ slug, upload, projectStart: "2026-03-02" });

    expect(draft).toMatchObject({ fileName: "SOW.PDF", text: "[page 1]\n1 Build\n\n[page 3]\n2.1 Shop" });
    // Weeks count from 1. Week 3 starts 14 days after March 2, on March 16, and week 6 ends 41
    // days after it, on April 12.
    expect(draft.doc.milestones[0]).toMatchObject({ start: "2026-03-16", due: "2026-04-12" });
    // An item whose source is not found stays in the draft and is marked as unverified.
    expect(draft.doc.items.map(({ sourceVerified }) => sourceVerified)).toEqual([true, false]);
    const start = agentLog(sandbox.agentDir).find(({ event }) => event === "start");
    // The empty value after --tools leaves the agent without tools while it reads an uploaded
    // document. This comparison ignores the order of the arguments.
    expect(start?.args).toEqual(expect.arrayContaining(["--tools", "", "--strict-mcp-config"]));
    expect(start?.cwd).toBe(join(sandbox.dataDir, "reading-room"));

    // The setup has already saved a scope for this project, so a save without a base version would
    // replace it and needs a confirmation.
    const save = { slug, doc: draft.doc, fileName: draft.fileName, baseVersion: null, confirmReplace: false };
    await expect(app.sow.save(save)).rejects.toMatchObject({
      code: "CONFLICT",
      cause: { cause: { type: "REPLACE_NEEDS_CONFIRM" } },
    });
    await app.sow.save({ ...save, confirmReplace: true, merges: [] });
    expect((await app.sow.get({ slug })).scope?.doc.items).toHaveLength(2);
    // The merges are passed beside the document but reach the cloud inside it.
    expect(cloud.requestsTo("PUT /api/projects/*/sow").at(-1)?.body).toMatchObject({ doc: { merges: [] } });
  });

  // White space alone counts as empty, and a PDF is refused if its pages have no text. The cases
  // are objects, so the test titles use their index.
  it.each([
    [
      { kind: "text", fileName: "a.rtf", text: "x" },
      "Unsupported file type. Use PDF, DOCX, Markdown or plain text.",
    ],
    [{ kind: "text", fileName: "a.md", text: " \n" }, "The file is empty."],
    [
      { kind: "text", fileName: "a.md", text: "x".repeat(150_001) },
      "The document is too long to extract in one pass.",
    ],
    [
      { kind: "pdf", fileName: "a.pdf", base64: makePdf([""]).toString("base64") },
      "The PDF has no text layer.",
    ],
  ] as const)("refuses %#", async (upload, message) => {
    await expect(app.sow.extract({ slug, upload })).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: expect.stringContaining(message),
    });
  });

  const limit = { is_error: true, result: "You've hit your session limit · resets 3pm" };
  // A reply that is no scope may be the document's fault, so the user is told to try another file.
  // An error that the agent reports itself is passed on with its own text, because another file
  // would not help.
  it.each([
    [
      "an answer that is no scope",
      { answer: "I will not." },
      "Plenara could not read this scope. Try a different file or try again.",
    ],
    ["a limit", { stdout: JSON.stringify(limit) }, `Claude returned an error: ${limit.result}`],
  ])("reports %s, and blames the document only if it may be the cause", async (_, answer, message) => {
    steerAgent(sandbox.agentDir, { printAnswers: [answer] });
    const upload = { kind: "text" as const, fileName: "a.md", text: "1 Build" };
    const failure = { code: "INTERNAL_SERVER_ERROR", message };
    await expect(app.sow.extract({ slug, upload })).rejects.toMatchObject(failure);
  });
});

describe("a card in a project with a scope", () => {
  it("is compared with the scope until the user has decided", async () => {
    scope.match = { verdict: "in", itemIds: ["b"], exclusionId: null, reason: "r" };
    await matchCardToScope(card("c1"));
    // The text is cut to 2,000 characters: 3 for the title, 2 line breaks and 1,995 of the
    // prompt's 3,000.
    expect(matches()).toEqual([
      { text: `Pay\n\n${"x".repeat(1_995)}`, kind: "card", ref: "c1", title: "Pay", record: true },
    ]);
    expect(await app.sow.boardScope({ slug })).toEqual({ c1: { badge: "suggested", itemTitle: "Item b" } });

    await app.sow.dismissSuggestion({ slug, cardId: "c1" });
    // The dismissal is checked before the cloud is asked, so the number of requests stays at one.
    await matchCardToScope(card("c1"));
    expect(matches()).toHaveLength(1);
    expect(await app.sow.boardScope({ slug })).toEqual({});

    // The user dismisses the suggestion while the cloud is still working on it.
    const answerAtOnce = cloud.replace("POST /api/projects/*/sow/match", { json: scope.match, delayMs: 200 });
    // Not awaited, because the dismissal has to arrive during the 200 ms that the cloud takes to
    // answer.
    const thinking = matchCardToScope(card("c3"));
    // Waits until the request has reached the cloud. If the card were dismissed earlier, the match
    // could be skipped and the late answer would not be tested.
    await expect.poll(() => matches().length).toBe(2);
    await app.sow.dismissSuggestion({ slug, cardId: "c3" });
    await thinking;
    // suggestScope finds the dismissal when the answer arrives and leaves it in place. Otherwise
    // the card would show a suggestion that the user has just rejected.
    expect(await app.sow.boardScope({ slug })).toEqual({});
    answerAtOnce();

    await matchCardToScope(card("c2"));
    await app.sow.link({ slug, itemId: "b", kind: "card", ref: "c2", title: "Pay", source: "match" });
    // The badge changes at once, although a project's scope may be reused for ten seconds. Linking
    // therefore has to forget the kept answer.
    expect(await app.sow.boardScope({ slug })).toEqual({ c2: { badge: "linked", itemTitle: "Item b" } });
    const [link] = (await app.sow.cardScope({ slug, cardId: "c2" })).links;
    await app.sow.unlink({ slug, linkId: link?.id ?? "", cardId: "c2" });
    await matchCardToScope(card("c2"));
    // Removing the link counts as a dismissal, so the second match of c2 sends nothing. The three
    // requests are the first ones of c1, c3 and c2.
    expect(matches()).toHaveLength(3);
  });

  it("gets no suggestion if the cloud flags cards itself, or if the file can't be read", async () => {
    scope.match = { verdict: "in", itemIds: ["b"], exclusionId: null, reason: "r" };
    await app.sow.setMatchMode({ slug, matchMode: "flag" });
    await matchCardToScope(card("c1"));
    // The cloud is still asked in this mode, but its answer is not stored as a suggestion.
    // Switching back to "suggest" therefore shows nothing.
    expect(matches()).toHaveLength(1);
    await app.sow.setMatchMode({ slug, matchMode: "suggest" });
    expect(await app.sow.boardScope({ slug })).toEqual({});

    // Each caller treats a broken file differently. Matching gives up quietly, badges count the
    // file as empty, and a dismissal fails, because writing it would destroy the other entries in
    // the file.
    writeFileSync(getScopeSuggestionsPath(slug), "{broken");
    await matchCardToScope(card("c1"));
    await expect(app.sow.dismissSuggestion({ slug, cardId: "c1" })).rejects.toThrow("refusing to overwrite");
    expect(await app.sow.boardScope({ slug })).toEqual({});
  });

  it("links its commits and its pull request to each of its items, once", async () => {
    for (const itemId of ["a", "b"])
      await app.sow.link({ slug, itemId, kind: "card", ref: "c1", title: "Pay", source: "manual" });
    const commits = ["1", "2", "3"].map((sha) => ({ sha, subject: `Do ${sha}`, date: "" }));
    const target = { slug, cardId: "c1", ...access() };
    await traceCommits({ ...target, commits: commits.slice(0, 2) });
    // Repeats the first two commits and adds a third. Only the new one may create links.
    await traceCommits({ ...target, commits });
    // The loop runs once per character, so the pull request is traced twice.
    for (const _ of "12") await tracePullRequest({ ...target, url: "https://x/pull/1" });
    const traced = scope.links.filter(({ kind }) => kind !== "card");
    // Two items with three commits and one pull request each give eight links. A duplicate would
    // make the list longer.
    expect(traced.map(({ itemId, ref }) => `${itemId} ${ref}`).sort()).toEqual(
      ["a", "b"].flatMap((id) => [`${id} 1`, `${id} 2`, `${id} 3`, `${id} https://x/pull/1`]),
    );
    expect(traced.at(-1)).toMatchObject({ kind: "pr", prState: "merged", source: "match" });
  });

  it("links what was merged before the user confirmed its items", async () => {
    scope.match = { verdict: "in", itemIds: ["a", "b"], exclusionId: null, reason: "r" };
    await matchCardToScope(card("c1"));
    const target = { slug, cardId: "c1", ...access() };
    // The card has a suggestion but no link yet, so the commit is kept with the suggestion. The
    // second round adds nothing, because kept work is compared by kind and ref.
    for (const _ of "12")
      await traceCommits({ ...target, commits: [{ sha: "1", subject: "Do it", date: "" }] });
    await tracePullRequest({ ...target, url: "https://x/pull/1" });
    // The card is started again.
    await matchCardToScope(card("c1"));
    // The new suggestion takes over the kept work of the earlier one, but that work is internal
    // and is not part of the answer to the user interface.
    expect((await app.sow.cardScope({ slug, cardId: "c1" })).suggestion).not.toHaveProperty("work");
    expect(scope.links).toEqual([]);
    // The first link removes item a from the suggestion and leaves the work for item b. The second
    // link empties the suggestion. Both items have to receive the commit and the pull request.
    for (const itemId of ["a", "b"])
      await app.sow.link({ slug, itemId, kind: "card", ref: "c1", title: "Pay", source: "manual" });
    const traced = scope.links.filter(({ kind }) => kind !== "card");
    expect(traced.map(({ itemId, ref }) => `${itemId} ${ref}`).sort()).toEqual(
      ["a", "b"].flatMap((id) => [`${id} 1`, `${id} https://x/pull/1`]),
    );
    // Once no suggested item is left, the card's whole entry is removed, and the kept work goes
    // with it.
    expect(readFileSync(getScopeSuggestionsPath(slug), "utf8")).not.toContain("c1");
  });

  it("works without the scope if the cloud doesn't answer", async () => {
    scope.status = { items: {}, milestones: {}, project: "no_dates", today: "2026-01-01" };
    // The summary ends with a blank line, and the s flag lets the pattern span its lines. When the
    // cloud fails, the result is an empty string instead of an error.
    expect(await scopeSummary(slug, access())).toMatch(/^Project scope \(agreed SOW\).*\n\n$/s);
    cloud.replace("GET /api/projects/*/sow", { status: 502 });
    expect(await scopeSummary(slug, access())).toBe("");
    // Must not throw: a card has to work even if its comparison with the scope fails.
    await matchCardToScope(card("c1"));
    const silence = { message: "Voxbury could not be reached. Try again in a minute." };
    await expect(app.sow.boardScope({ slug })).rejects.toMatchObject(silence);
    await expect(app.sow.cardScope({ slug, cardId: "c1" })).rejects.toMatchObject(silence);
    await expect(app.sow.boardScope({ slug })).rejects.toMatchObject(silence);
    // Two requests for summaries, one for the match, and one for all three badges.
    expect(cloud.requestsTo("GET /api/projects/*/sow")).toHaveLength(4);
    await expect(app.sow.get({ slug })).rejects.toMatchObject(silence);
  });

  it.each([
    [
      "the sign-in page of a network",
      { text: "<html>Sign in" },
      "The team cloud's answer could not be read.",
    ],
    ["a newer cloud", { json: { sow: 7 } }, /^Voxbury returned a scope this version cannot read/],
  ])("recognises %s", async (_, reply, sentence) => {
    // The replacement returns a function that restores the normal reply. It is registered before
    // the assertion, so it runs even if the test fails.
    onTestFinished(cloud.replace("GET /api/projects/*/sow", reply));
    await expect(app.sow.get({ slug })).rejects.toThrow(sentence);
  });
});
