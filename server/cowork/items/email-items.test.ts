/*
 * Tests how the coworker drafts mails, stores the user's edits and saves them to Gmail, using a
 * test mailbox and an agent whose answers are set beforehand. The longer tests follow one path:
 * set the answer, run the draft, store the user's version, save it, then look at the drafts in the
 * mailbox. The mailbox and the app are opened anew before each test, so draft ids start at
 * "draft-1" again.
 */
import { setTimeout as wait } from "node:timers/promises";
import { beforeEach, expect, it } from "vitest";
import { partOf } from "../../../test/bench/google-drafts.js";
import { agentLog, steerAgent } from "../../../test/bench/index.js";
import { messageBodyHtml, messageBodyText } from "../../integrations/gmail/mail-text.js";
import { openMailbox, type TestMailbox } from "../../integrations/inbox/mailbox.fixture.js";
import { repairItems } from "./repairs.js";

let box: TestMailbox;
let app: TestMailbox["app"]["coworker"];
beforeEach(async () => {
  box = await openMailbox();
  app = box.app.coworker;
});
/**
 * Sets what the agent will answer, so it has to be called before runEmail. An object is a usable
 * draft, while a plain sentence is a refusal.
 */
const answer = (draft: unknown) => steerAgent(box.sandbox.agentDir, { printAnswers: [{ answer: draft }] });
/**
 * Recipient and subject differ from those of the received mail, so the first test can tell that a
 * reply takes both from the mail it answers.
 */
const draft = {
  to: "x@x.example",
  subject: "Offer",
  body: "We can't do it.",
  bodyHtml: "<b>We can't do it.</b>",
};

it("saves an answer as the user corrected it, in its thread and for its recipient", async () => {
  const { google } = box;
  box.receive("t", "Ann <ann@client.example>", "Can you?", { headers: { Subject: "Tax" } });
  answer(draft);
  const reply = { mode: "reply", threadId: "t", messageId: "t", instruction: "Say yes" } as const;
  const { id, ...item } = await app.runEmail(reply);
  expect(item).toMatchObject({
    status: "ready",
    title: "Email · Re: Tax",
    input: { ...reply, tone: "Friendly" },
    output: { to: "Ann <ann@client.example>", bodyHtml: draft.bodyHtml },
    links: { gmailThreadId: "t" },
  });
  const written = { ...draft, to: "Ann <ann@client.example>", subject: "Re: Tax", threadId: "t" };
  // Only the subject changes. Text and HTML still match the stored output, so the HTML is kept.
  await app.updateEmailDraft({ id, draft: { ...written, subject: "Re: Taxes" } });
  expect((await app.listItems())[0]).toMatchObject({ output: { bodyHtml: draft.bodyHtml } });
  // Both rounds send the old HTML with the new text. In the second one the stored text already is
  // "We can.", but the stored output has no HTML any more, so the outdated HTML must not slip back
  // in.
  for (const _ of ["once", "again"])
    await app.updateEmailDraft({ id, draft: { ...written, body: "We can." } });

  // Gmail refuses a single call. The item is marked as failed but keeps its draft, so the next
  // save works without another edit.
  google.replace("POST /gmail/v1/users/me/drafts", { status: 400, times: 1 });
  expect(await app.saveEmailDraft({ id })).toMatchObject({
    status: "failed",
    error: "The draft was not saved. Gmail returned 400.",
  });
  const saved = await app.saveEmailDraft({ id });
  expect(saved).toMatchObject({ status: "sent", links: { gmailThreadId: "t", gmailDraftId: "draft-1" } });
  // A successful save has to clear the error of the failed one.
  expect(saved.error).toBeUndefined();
  const raw = google.drafts.get("draft-1") ?? "";
  expect([await messageBodyText(partOf(raw)), messageBodyHtml(partOf(raw))]).toEqual(["We can.", null]);
  // The edits in the loop carried "Re: Tax", so they also undid the earlier change to "Re: Taxes".
  expect(raw).toContain("To: Ann <ann@client.example>\r\nSubject: Re: Tax\r\n");
  expect(google.drafts.placeOf("draft-1").threadId).toBe("t");

  // Saving again replaces the first draft, but not one that was changed in Gmail.
  await app.updateEmailDraft({ id, draft: { ...written, body: "We will." } });
  expect(await app.saveEmailDraft({ id })).toMatchObject({ links: { gmailDraftId: "draft-1" } });
  expect(await messageBodyText(partOf(google.drafts.get("draft-1") ?? ""))).toBe("We will.");
  google.drafts.edit("draft-1", raw);
  // The conflict is thrown and not put on the item, so the caller can ask the user and try again
  // with mayReplaceChanged.
  await expect(app.saveEmailDraft({ id })).rejects.toMatchObject({ code: "CONFLICT" });
  expect(google.drafts.get("draft-1")).toBe(raw);
  await app.saveEmailDraft({ id, mayReplaceChanged: true });
  expect(google.drafts.get("draft-1")).not.toBe(raw);
  // If the earlier draft is gone from Gmail, saving creates a new one instead of failing.
  google.drafts.delete("draft-1");
  expect(await app.saveEmailDraft({ id })).toMatchObject({ status: "sent" });
  expect(google.drafts.size).toBe(1);
});

it("keeps one draft per recipient, even if an answer is drafted three times", async () => {
  const { google } = box;
  box.receive("t", "Ann <ann@client.example>", "Can you?");
  answer(draft);
  // Makes a new item on every call and doesn't link it to the one before. An earlier draft can
  // therefore be found only through the thread and the recipient.
  const write = async (part: object = {}) => {
    const reply = { mode: "reply", threadId: "t", messageId: "t", instruction: "Say yes" } as const;
    const { id } = await app.runEmail(reply);
    const written = { to: "ann@client.example", subject: "Re", body: "Yes.", threadId: "t", ...part };
    await app.updateEmailDraft({ id, draft: written });
    return { id };
  };
  const save = async (part?: object) => app.saveEmailDraft(await write(part));
  // The user's own draft has the same thread and recipient, but no item knows it, so it must stay.
  // It takes the id "draft-1", which makes the app's first draft "draft-2".
  google.drafts.create("To: ann@client.example\r\n\r\nBegun in Gmail", "t");
  await save();
  // Two windows save at the same time.
  const toBob = [await write({ to: "Bob <bob@client.example>" }), await write({ to: "bob@client.example" })];
  await Promise.all(toBob.map((item) => app.saveEmailDraft(item)));
  // A display name and capital letters don't make another recipient, so this save and the next
  // replace "draft-2".
  await save({ to: "Ann <ANN@client.example>" });
  await save({ body: "Yes, on Monday." });
  // One draft is the user's, one is Ann's and one is Bob's.
  expect(google.drafts.size).toBe(3);
  expect(google.drafts.get("draft-1")).toContain("Begun in Gmail");
  expect(await messageBodyText(partOf(google.drafts.get("draft-2") ?? ""))).toBe("Yes, on Monday.");
  expect(await save({ to: "not an address" })).toMatchObject({
    status: "failed",
    error: '"not an address" is not an email address.',
  });
  // Writes back the same content. It is still a conflict, so an edit in Gmail counts even if the
  // text is equal.
  google.drafts.edit("draft-2", google.drafts.get("draft-2") ?? "");
  await expect(save()).rejects.toMatchObject({ code: "CONFLICT" });
});

it("replaces the draft of a new mail that is written again, and keeps drafts for other recipients", async () => {
  const { google } = box;
  answer(draft);
  let after: string | undefined;
  // A new mail has no thread, so "after" is what leads to its earlier drafts. It always names the
  // item written last, whoever that was for.
  const write = async (to: string) => {
    const { id } = await app.runEmail({ mode: "compose", instruction: "Invite them", after });
    after = id;
    await app.updateEmailDraft({ id, draft: { to, subject: "Party", body: "Come!" } });
    expect(await app.saveEmailDraft({ id })).toMatchObject({ status: "sent" });
    return google.drafts.size;
  };
  const [ann, bob] = ["ann@client.example", "bob@client.example"];
  // The calls run one after the other. Ann's second mail replaces her first, so the count stays at
  // 1, and Bob's makes it 2. The last one finds Ann's draft through Bob's item, which carries it
  // among its former drafts, so the count stays at 2.
  expect([await write(ann), await write(ann), await write(bob), await write(ann)]).toEqual([1, 1, 2, 2]);
});

// The rows follow the order of preference: the draft's subject, then the recipient in the request,
// then a fixed word.
it.each([
  ["the draft's subject", { body: "B", subject: "Offer" }, {}, "Email · Offer"],
  ["whom it goes to", { body: "B" }, { to: "ann@client.example" }, "Email · ann@client.example"],
  ["nothing better", { body: "B" }, {}, "Email · new"],
])("names a new mail after %s", async (_, output, request, title) => {
  answer(output);
  expect(await app.runEmail({ mode: "compose", instruction: "Hi", ...request })).toMatchObject({ title });
});

it("puts errors on the item", async () => {
  answer("I'd rather not.");
  expect(await app.runEmail({ mode: "compose", instruction: "Hi" })).toMatchObject({
    status: "failed",
    error: "Couldn't draft the email — try rephrasing.",
  });
  const { id, error } = await app.runEmail({ mode: "reply", instruction: "Hi" });
  expect(error).toBe("reply mode requires threadId");
  // The failed run stored no draft. Saving it throws, whereas a failed save would be put on the
  // item.
  await expect(app.saveEmailDraft({ id })).rejects.toThrow("Item or draft not found");
  answer(draft);
  const sent = await app.sendEmail({ id: (await app.runEmail({ mode: "compose", instruction: "Hi" })).id });
  expect(sent).toMatchObject({
    status: "failed",
    error: expect.stringMatching(/^Sending from the coworker/),
  });
});

it("tells the agent what the team knows about the chosen projects", async () => {
  const { ctx } = box;
  const { id } = await ctx.registry.add("", "Client Shop");
  // The client's domain is what connects a sender to the project.
  await ctx.registry.updateMeta(id, { clientDomains: ["client.example"] });
  const board = await ctx.getBoardManager("client-shop");
  const card = { prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "" } as const;
  await board.createCard({ ...card, title: "New checkout" });
  const suggest = (from: string) => app.suggestKnowledgeProjects({ from });
  expect(await suggest("Ann <ann@client.example>")).toEqual({ slugs: [id] });
  // Neither a name without an address nor a domain that no project lists may lead to a suggestion.
  expect([await suggest("Ann"), await suggest("ann@localhost")]).toEqual([{ slugs: [] }, { slugs: [] }]);
  answer(draft);
  await app.runEmail({ mode: "compose", instruction: "Hi", knowledgeProjectSlugs: [id] });
  const asked = agentLog(box.sandbox.agentDir).find(({ event }) => event === "print");
  // The card exists only on the project's board, so its title in the prompt shows that the team's
  // knowledge got there.
  expect(asked?.prompt).toContain("New checkout");
});

it("marks mails as failed that a killed server was drafting", async () => {
  const items = await box.ctx.getCoworkerStore();
  const { id } = await items.create({ type: "email", title: "Email · reply", input: {} });
  // The two pauses put the server's start clearly between the creation times of both items, even
  // if the clock counts whole milliseconds.
  await wait(5);
  const serverStart = new Date();
  await wait(5);
  const younger = await items.create({ type: "email", title: "Email · reply", input: {} });
  await repairItems(box.ctx, serverStart);
  expect(await items.get(id)).toMatchObject({
    status: "failed",
    error: expect.stringContaining("restarted"),
  });
  // This item was created after the start, so the running server may still be working on it.
  expect(await items.get(younger.id)).toMatchObject({ status: "working" });
});
