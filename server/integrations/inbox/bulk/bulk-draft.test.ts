/*
 * Runs bulk drafting end to end through the app's inbox procedures, against a test mailbox and an
 * agent with scripted answers. Before each test, a new mailbox gets the project "shop", which owns
 * client.example. A test then receives mails, calls run() to start a batch and wait for its end,
 * and checks the returned items, the drafts, the cards and the prompts that the agent logged.
 * Tests in which something happens mid-run hold the agent with the order "until: go" until
 * releaseAgent() is called. The tables at the end check two functions directly, without a batch.
 */
import { writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import type { BulkDraftItem, BulkDraftRequest } from "../../../../common/mail/bulk-draft.js";
import { agentLog, makeRepo, releaseAgent, steerAgent } from "../../../../test/bench/index.js";
import { ensureDir } from "../../../store/json-file.js";
import { getInboxTriagePath } from "../../../store/paths.js";
import { openMailbox, type TestMailbox } from "../mailbox.fixture.js";
import { draftBodyHash, patchTriage } from "../triage.js";
import { isAutomatedMessage } from "./automated-mail.js";
import { verifyModelMatch } from "./model-match.js";

const ANN = "Ann <ann@client.example>";

let box: TestMailbox;
beforeEach(async () => {
  box = await openMailbox();
  await box.ctx.registry.add("", "Shop");
  await box.ctx.registry.updateMeta("shop", { clientDomains: ["client.example"] });
  // Comes last, because it writes to the agent folder of the mailbox that was just opened.
  steer();
});

/**
 * Sets the agent's answers: it drafts replies, finds work in mails that say "please add", and takes every thread for
 * the Shop's.
 */
function steer(draft: object = {}) {
  // The "please add" entry stands before the general one with the same system text, which would
  // fit those mails too. The "[to confirm]" in the reply is what makes an item's draft report
  // needsConfirm. The extra fields of a test go into the reply entry only, so an order holds the
  // reply but not the earlier questions.
  steerAgent(box.sandbox.agentDir, {
    printAnswers: [
      { system: "match a mail thread", answer: { slug: "shop", evidence: "the Shop" } },
      { system: "concrete task", match: "please add", answer: { type: "task", task: "Add the tax" } },
      { system: "concrete task", answer: { type: "reply", task: "Answer" } },
      { match: "Reply to the Gmail thread", answer: { body: "Gladly, by [to confirm]." }, ...draft },
    ],
  });
}

async function run(threadIds: string[], more: Partial<BulkDraftRequest> = {}): Promise<BulkDraftItem[]> {
  const { inbox } = box.app;
  // The test's own fields come last, so they can replace the card mode.
  const { jobId } = await inbox.bulkDraft({ threadIds, cardMode: "create", ...more });
  await expect
    .poll(async () => (await inbox.bulkDraftStatus({ jobId })).status, { timeout: 60_000 })
    .not.toBe("running");
  // The poll passes on only the status, so the outcome is fetched once more. A failed job has no
  // result, and its error is thrown here so that a test can expect the rejection.
  const { result, error } = await inbox.bulkDraftStatus({ jobId });
  if (!result) throw new Error(error);
  return result.items;
}

/**
 * Reads the log anew on each call, so counts from before and after a run show whether the agent
 * was asked.
 */
const prompts = () =>
  agentLog(box.sandbox.agentDir).flatMap(({ event, prompt }) => (event === "print" ? String(prompt) : []));
const cards = async () => (await box.ctx.getBoardManager("shop")).getCards();

it("answers a client's question and request, and skips a newsletter and threads that the user has answered", async () => {
  const { google } = box;
  box.receive("news", ANN, "Buy now", { headers: { "List-Unsubscribe": "<https://x.example>" } });
  box.receive("mine", ANN, "Shall we?");
  box.receive("mine", `Me <${google.emailAddress}>`, "Yes", { labels: ["SENT"] });
  box.receive("question", ANN, "When is it done?");
  box.receive("request", ANN, "Please add the tax.");
  // The user answered from another of their addresses.
  box.receive("alias", ANN, "Shall we?");
  // This address isn't the account's, so only the SENT label tells that the user wrote the mail.
  box.receive("alias", "me@studio.example", "Yes", { labels: ["SENT"], headers: { To: ANN } });
  const threads = ["news", "mine", "alias", "question", "request"];
  // Items come back in the order of the requested ids, and the match also fails if there are more
  // or fewer of them.
  expect(await run(threads)).toMatchObject([
    { threadId: "news", skipped: "Automated sender" },
    { threadId: "mine", skipped: "Last message is yours" },
    { threadId: "alias", skipped: "Last message is yours" },
    { threadId: "question", subject: "About question", draft: { replaced: false, needsConfirm: true } },
    {
      threadId: "request",
      project: { slug: "shop", reason: "Saved domain" },
      draft: { replaced: false },
      card: { slug: "shop", created: true, started: false, startBlocked: "No local repository" },
    },
  ]);
  // The question gets a draft but no card, so the request's card is the only one.
  expect(await cards()).toMatchObject([
    { sourceEmail: { threadId: "request" }, dangerouslySkipPermissions: false },
  ]);
  const [first = "", second = ""] = google.drafts.keys();
  expect(google.drafts.get(first)).toContain(`To: ${ANN}\r\nSubject: Re: About`);

  // In Gmail, the user adds a recipient to one of the two drafts.
  const edited = google.drafts.placeOf(first).threadId;
  // Only the first line break is replaced, so Bob joins the header line before it and the body
  // stays the same. The edit must be noticed although the text of the answer didn't change.
  google.drafts.edit(first, (google.drafts.get(first) ?? "").replace("\r\n", ", bob@client.example\r\n"));
  const left = google.drafts.get(first);
  // Keyed by thread, because the test doesn't assume which of the two threads got the first draft.
  const again = new Map((await run(threads)).map((item) => [item.threadId, item]));
  expect(again.get(edited)).toMatchObject({ skipped: "You edited the earlier draft" });
  const other = edited === "question" ? "request" : "question";
  expect(again.get(other)?.draft).toMatchObject({ draftId: second, replaced: true });
  // The earlier card must be reported whether or not the request's draft is the one that was
  // edited.
  expect(again.get("request")?.card).toMatchObject({ created: false });
  expect(google.drafts.get(first)).toBe(left);
  // The second run added neither a draft nor a card.
  expect([google.drafts.size, (await cards()).length]).toEqual([2, 1]);
});

// The last column holds functions because box is set in beforeEach, after this table has been
// built.
it.each([
  [
    "started their own draft",
    "Thread already has a draft",
    () => box.google.drafts.create("To: a\r\n\r\nMine", "t"),
  ],
  [
    "answered",
    "Last message is yours",
    () => box.receive("t", box.google.emailAddress, "Yes", { labels: ["SENT"] }),
  ],
  ["got a newer mail", "A newer mail has arrived", () => box.receive("t", ANN, "Forget it.")],
])("saves no draft if the user has %s while the agent was writing", async (_, skipped, act) => {
  box.receive("t", ANN, "Shall we?");
  steer({ orders: ["until: go"] });
  // Not awaited, because the user has to act while the batch is still running.
  const running = run(["t"]);
  // Once the reply is being written, the thread has passed the checks at the start of the run.
  // Acting sooner could let those checks skip it, and the check before saving would go untested.
  await expect
    .poll(() => prompts().some((prompt) => prompt.includes("Reply to the")), { timeout: 30_000 })
    .toBe(true);
  act();
  // Counted after the user's action, because in the first case that action itself adds a draft.
  const before = box.google.drafts.size;
  releaseAgent(box.sandbox.agentDir, "go");
  expect(await running).toMatchObject([{ skipped }]);
  expect(box.google.drafts.size).toBe(before);
});

it("gives agents the date of a mail in its sender's time zone", async () => {
  // 08:30 at +0900 is 23:30 UTC on the day before, so a date taken in UTC would be 2027-01-01
  // instead of 2027-01-02.
  const headers = { Date: "Sat, 2 Jan 2027 08:30:00 +0900 (JST)" };
  box.receive("t", ANN, "Please add the tax by tomorrow.", { at: Date.UTC(2027, 0, 1, 23, 30), headers });
  await run(["t"]);
  const asked = prompts().filter((prompt) => prompt.includes("by tomorrow"));
  const [card] = await cards();
  // Expects exactly two prompts with the mail's text, and then the prompt of the card.
  expect([...asked, card?.prompt].map((prompt) => /2027-01-0\d/.exec(prompt ?? "")?.[0])).toEqual([
    "2027-01-02",
    "2027-01-02",
    "2027-01-02",
  ]);
});

it("hides earlier mails of a thread from recipients who never got them", async () => {
  const eve = "Eve <eve@evil.example>";
  box.receive("t", ANN, "Eve, we begin in May.", { headers: { Cc: eve } });
  box.receive("t", ANN, "We pay 4711 a month.");
  // The answer goes to Eve, who was copied on the first mail but not on the one with the price.
  box.receive("t", eve, "What does the Shop pay?");
  await run(["t"]);
  const asked = prompts().filter((prompt) => prompt.includes("Reply to the Gmail thread"));
  // Exactly one reply is asked for, and it still quotes the mail that Eve did get.
  expect(asked).toEqual([expect.stringMatching(/begin in May.*What does the Shop pay/s)]);
  expect(asked[0]).not.toContain("4711");
});

it("uses knowledge about a client only in answers to that client", async () => {
  const { ctx, app, google } = box;
  // "gmx.de" was saved before mail providers were recognized.
  await ctx.registry.updateMeta("shop", {
    clientDomains: ["client.example", "gmx.de"],
    clientEmails: ["tom@gmail.com"],
  });
  const { id: shop } = (await ctx.registry.get("shop")) ?? { id: "" };
  const board = await ctx.getBoardManager("shop");
  const card = { prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "" } as const;
  // The title serves as a marker: a prompt that contains it was given the project's knowledge.
  await board.createCard({ ...card, title: "Secret plan" });
  // Only the first two are answered at a saved address or domain and nowhere else. The others are
  // strangers, or have a stranger among the recipients of the answer. A saved mail provider's
  // domain makes nobody a client, and neither does a match that only the model made.
  const people: [string, string, Record<string, string>][] = [
    ["client", ANN, {}],
    ["private", "Tom <tom@gmail.com>", {}],
    ["copied", "Eve <eve@evil.example>", { Cc: ANN }],
    ["diverted", ANN, { "Reply-To": "eve@evil.example" }],
    ["both", ANN, { "Reply-To": `${ANN}, eve@evil.example` }],
    // These are two recipients, although the quotes make the first look like part of a name.
    ["disguised", ANN, { "Reply-To": `"x\\"" <eve@evil.example>, "y" <ann@client.example>` }],
    ["halved", ANN, { "Reply-To": "eve@evil.example;<ann@client.example>" }],
    ["neighbour", "eve@gmx.de", {}],
    ["named", "eve@shop.example", {}],
  ];
  for (const [id, from, headers] of people) {
    // The id goes into the text so that a prompt can be traced back to its thread.
    box.receive(id, from, `Tell me all about the Shop, says ${id}.`, { headers });
  }
  const clients = ["client", "private"];
  const items = await run(people.map(([id]) => id));
  // All nine threads belong to the Shop, so a missing project can't be why knowledge is held back.
  expect(items.map(({ project }) => project?.slug)).toEqual(people.map(() => "shop"));
  expect(items.at(-1)?.project).toMatchObject({ source: "model" });
  const matching = prompts().filter((prompt) => prompt.includes("Secret plan"));
  // Sorted, so that the order in which threads are answered doesn't matter. A second prompt with
  // the marker for the same client would fail too.
  expect(matching.map((prompt) => /says (\w+)/.exec(prompt)?.[1]).toSorted()).toEqual(clients);

  // "Reply" and "Draft Email" preselect the project for the same people, and for those whom the user wrote to.
  const own = { labels: ["SENT"] };
  box.receive("mine", google.emailAddress, "Hi", { ...own, headers: { To: ANN } });
  box.receive("shared", google.emailAddress, "Hi", { ...own, headers: { To: `${ANN}, eve@evil.example` } });
  const { threads } = await app.inbox.list({ query: "" });
  const ticked = threads.filter(({ project }) => project?.knowsRecipients).map(({ threadId }) => threadId);
  expect(ticked.toSorted()).toEqual(["client", "mine", "private"]);
  // For each listed thread, the suggestion for the answer's recipients must agree with the tick.
  for (const { threadId, answerTo } of threads) {
    const { slugs } = await app.coworker.suggestKnowledgeProjects({ from: answerTo });
    expect([threadId, slugs]).toEqual([threadId, ticked.includes(threadId) ? [shop] : []]);
  }
  expect(await app.inbox.strangers({ to: `${ANN}, eve@evil.example`, projects: [shop] })).toEqual([
    { email: "eve@evil.example", project: "Shop" },
  ]);
  const diverted = [...box.google.drafts.keys()].find(
    (id) => box.google.drafts.placeOf(id).threadId === "diverted",
  );
  // The draft really goes to the Reply-To address, which is why Ann being a client isn't enough.
  expect(box.google.drafts.get(diverted ?? "")).toContain("To: eve@evil.example\r\n");
});

it("doesn't mix the knowledge of two projects, even for a client of both", async () => {
  const { ctx, app } = box;
  await ctx.registry.add("", "Blog");
  await ctx.registry.updateMeta("blog", { clientDomains: ["client.example", "bakery.example"] });
  for (const slug of ["shop", "blog"]) {
    const card = { prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "" } as const;
    await (await ctx.getBoardManager(slug)).createCard({ ...card, title: `Secret of ${slug}` });
  }
  box.receive("t", ANN, "How is it going?");
  // Both projects saved client.example, so neither is chosen until the user assigns one.
  expect(await run(["t"])).toMatchObject([{ skipped: expect.stringMatching(/^Needs project: Several/) }]);
  // The Blog already owns Ann's domain, so no sender is saved and the Shop's claim to it causes no
  // conflict. Only the thread's project is noted.
  await app.inbox.assignProject({ threadId: "t", from: ANN, slug: "blog" });
  expect(await run(["t"])).toMatchObject([{ project: { slug: "blog" } }]);
  // Eve isn't a client of the assigned project, so this answer gets no knowledge.
  box.receive("both", ANN, "And now?", { headers: { "Reply-To": `${ANN}, eve@shop.example` } });
  await app.inbox.assignProject({ threadId: "both", from: ANN, slug: "shop" });
  await run(["both"]);
  const asked = prompts().filter((prompt) => prompt.includes("Reply to the Gmail thread"));
  // The global match lists every marker in a prompt, so a single entry proves that the Shop's
  // secret isn't mixed in.
  expect(asked.map((prompt) => prompt.match(/Secret of \w+/g))).toEqual([["Secret of blog"], null]);
  const suggested = async (from: string) =>
    (await app.coworker.suggestKnowledgeProjects({ from })).slugs.length;
  expect([await suggested(ANN), await suggested("bob@bakery.example")]).toEqual([2, 1]);
  // A project must know every recipient. Ann belongs to both projects and Bob only to the Blog,
  // which leaves one.
  expect(await suggested(`${ANN}, bob@bakery.example`)).toBe(1);
});

it("finds cards that were made elsewhere, and asks no agent if the result can't be saved", async () => {
  box.receive("t", ANN, "Please add the tax.");
  const sourceEmail = { messageId: "t", threadId: "t", from: ANN, subject: "", gmailUrl: "" };
  const card = { title: "Tax", prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "" } as const;
  await (await box.ctx.getBoardManager("shop")).createCard({ ...card, sourceEmail });
  expect(await run(["t"])).toMatchObject([{ card: { title: "Tax", created: false } }]);
  await ensureDir(`${box.sandbox.dataDir}/inbox`);
  // This is broken JSON, so the triage file can't be updated. The run must notice that before it
  // spends any agent call.
  writeFileSync(getInboxTriagePath("gmail"), "{");
  const asked = prompts().length;
  await expect(run(["t"])).rejects.toThrow("refusing to overwrite it");
  expect(prompts()).toHaveLength(asked);
});

it("compares the text of a draft if its version wasn't noted", async () => {
  const { google } = box;
  box.receive("t", ANN, "Shall we?");
  const draftId = google.drafts.create("To: a\r\n\r\nGladly", "t");
  await patchTriage("gmail", "t", { draft: { draftId, bodyHash: "other" } });
  expect(await run(["t"])).toMatchObject([{ skipped: "You edited the earlier draft" }]);
  // The hash is made from "Gladly " while the draft says "Gladly", so a trailing space doesn't
  // count as an edit.
  await patchTriage("gmail", "t", { draft: { draftId, bodyHash: draftBodyHash("Gladly ") } });
  expect(await run(["t"])).toMatchObject([{ draft: { draftId, replaced: true } }]);
});

it("starts at most one card, and refuses a thread that another run is working on", async () => {
  const hooks = { Stop: [{ hooks: [{ type: "command", command: "true" }] }] };
  const repo = await makeRepo({ files: { ".claude/settings.json": JSON.stringify({ hooks }) } });
  // Without a repository the cards would be blocked earlier, with "No local repository", and no
  // start would be tried.
  await box.ctx.registry.setRepoPath("shop", repo);
  await box.ctx.registry.updateMeta("shop", { cardDefaults: { baseRef: "main" } });
  for (const id of ["a", "b"]) box.receive(id, ANN, "Please add the tax.");
  steer({ orders: ["until: go"] });
  const running = run(["a", "b"], { cardMode: "create-and-start", startThreadIds: ["a", "b"] });
  await expect.poll(prompts).toContainEqual(expect.stringContaining("Reply to the"));
  // Both threads are claimed by the held run, so this one has nothing to do and can end before the
  // agent is released.
  const late = await run(["b"]);
  releaseAgent(box.sandbox.agentDir, "go");
  const items = await running;
  // Nobody has trusted the folder, so the first start is refused. The second card isn't started either way.
  expect(items[0]?.card?.startBlocked).toMatch(/^Start failed: /);
  // A failed start uses up the run's one start as well, so the second card is left pending.
  expect(items[1]?.card).toMatchObject({ started: false, startPending: true });
  expect(late).toEqual([{ threadId: "b", subject: "", skipped: "Already in a running batch" }]);
  await expect(box.app.inbox.bulkDraftStatus({ jobId: "gone" })).rejects.toMatchObject({
    code: "NOT_FOUND",
    message: "That batch is no longer known.",
  });
});

describe("verifyModelMatch", () => {
  const projects = [
    { slug: "acme", name: "Acme Website", clientDomains: ["acme.example"] },
    { slug: "blog", name: "Bakery Website" },
  ];
  const bodies = "About your website: the ACME shop, see acme.example. The bakery is fine.";
  // Evidence must occur in the mails and point to one project. "your website" occurs, but both
  // names contain "Website". "acme forever" names a project, but no mail says it.
  it.each([
    ["acme", "the ACME shop", "acme"],
    ["acme", " see acme.example ", "acme"],
    ["blog", "the bakery", "blog"],
    ["a word that several share", "your website", null],
    ["words that stand nowhere", "acme forever", null],
    ["too few letters", "The", null],
  ])("matches %s by the evidence %j: %j", (slug, evidence, expected) => {
    // The first column is either a slug or the reason for a refusal. With a reason, the model's
    // choice is taken to be "acme".
    const known = projects.some((project) => project.slug === slug) ? slug : "acme";
    expect(verifyModelMatch({ slug: known, evidence }, bodies, projects)).toBe(expected);
  });
});

// Header names and values match in any case, and spaces around a value are ignored. The robot
// pattern covers the whole local part, so "do_not.reply" fits but "noreplies" doesn't.
it.each([
  [{ "list-unsubscribe": "<x>" }, ANN, true],
  [{ "Auto-Submitted": " No " }, ANN, false],
  [{ "Auto-Submitted": "auto-replied" }, ANN, true],
  [{ PRECEDENCE: "Bulk" }, ANN, true],
  [{}, "X <do_not.reply@x.example>", true],
  [{}, "X <noreplies@x.example>", false],
])("recognizes automated mail: %j from %s", (headers, from, expected) => {
  expect(isAutomatedMessage(headers, from)).toBe(expected);
});
