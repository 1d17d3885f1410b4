/*
 * Tests the inbox procedures through the app's own API, against a simulated Google mailbox. Each
 * test puts mails into the box, calls the procedures as the page would, and checks the answers
 * together with what Google was asked or holds afterwards. Several tests change the mailbox behind
 * the app's back, to show that kept data is never preferred to newer mail.
 */
import { writeFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import { steerAgent } from "../../../test/bench/index.js";
import { ensureDir } from "../../store/json-file.js";
import { getInboxTriagePath } from "../../store/paths.js";
import { forgetMailAccount } from "./forget-account.js";
import { openMailbox, type TestMailbox } from "./mailbox.fixture.js";

let box: TestMailbox;
beforeEach(async () => {
  // The kept threads, recipients and unread count live in modules and outlast a test, so they must
  // be cleared before the next mailbox opens.
  forgetMailAccount();
  box = await openMailbox();
});
/**
 * Counts the batch requests so far. Tests compare two counts to see whether a list was answered
 * without reading threads again.
 */
const batches = () => box.google.requests.filter(({ path }) => path === "/batch/gmail/v1").length;

describe("the list", () => {
  it("shows each thread's project, and pages through the mailbox", async () => {
    const { app, ctx } = box;
    await ctx.registry.add("", "Shop");
    await ctx.registry.updateMeta("shop", { clientDomains: ["client.example"] });
    await ctx.registry.add("", "Acme Site");
    // "old" arrives first and the list shows the newest first, so a page of one thread holds "new"
    // and the cursor leads to "old".
    box.receive("old", "Eve <eve@acme.example>", "Hello");
    box.receive("new", "Ann <ann@client.example>", "Hello");
    const first = await app.inbox.list({ maxResults: 1 });
    expect(first.threads).toMatchObject([
      { threadId: "new", project: { slug: "shop", reason: "Saved domain" }, suggestedSlug: null },
    ]);
    const second = await app.inbox.list({ maxResults: 1, cursor: first.nextPageToken });
    // Nobody has saved acme.example for a project. It only resembles the name "Acme Site", so the
    // project is offered as a suggestion and not assigned.
    expect(second).toMatchObject({
      threads: [{ threadId: "old", project: null, suggestedSlug: "acme-site" }],
      nextPageToken: undefined,
    });
    // One more than the largest page that is allowed.
    await expect(app.inbox.list({ maxResults: 101 })).rejects.toMatchObject({ code: "BAD_REQUEST" });
    await expect(app.inbox.thread({ threadId: "../x" })).rejects.toThrow("Not a valid Gmail id");
  });

  it("distinguishes a client from a stranger who copies them in", async () => {
    const { app, ctx } = box;
    await ctx.registry.add("", "Shop");
    await ctx.registry.updateMeta("shop", { clientDomains: ["client.example"] });
    box.receive("client", "Ann <ann@client.example>", "Hello");
    // The stranger's mail finds the project only through the Cc line.
    box.receive("stranger", "Eve <eve@evil.example>", "Hello", { headers: { Cc: "ann@client.example" } });
    const { threads } = await app.inbox.list({});
    // The newest thread comes first, so the first row is the stranger's. Both belong to the shop,
    // but only Ann's own mail has recipients that the project knows.
    expect(threads.map(({ project }) => [project?.slug, project?.knowsRecipients])).toEqual([
      ["shop", false],
      ["shop", true],
    ]);
  });

  it("stays within Google's limits while ten threads are archived and the view changes", async () => {
    const { app, google } = box;
    for (let n = 0; n < 500; n++) {
      // Every third mail is already read: 167 of the 500 are read and 333 are unread, so the two
      // views differ.
      box.receive(`t${n}`, "Ann <ann@client.example>", "Hello", {
        labels: n % 3 ? ["INBOX", "UNREAD"] : ["INBOX"],
      });
    }
    const [unread, all] = [{ query: "is:unread in:inbox" }, { query: "in:inbox" }];
    await app.inbox.list(unread);
    for (let n = 0; n < 10; n++) {
      // Always takes the top thread of the fresh list, so each round archives a different one.
      const [thread] = (await app.inbox.list(unread)).threads;
      const { threadId = "", latestMessageId = "" } = thread ?? {};
      await app.inbox.thread({ threadId });
      await app.inbox.archive({ threadId, latestMessageId });
      // The archived thread must be gone from the very next list, not just after some time.
      expect((await app.inbox.list(unread)).threads).not.toContainEqual(
        expect.objectContaining({ threadId: thread?.threadId }),
      );
    }
    await app.inbox.list(all);
    await app.inbox.list(unread);
    await app.inbox.contacts();
    // The simulated Google refuses requests that exceed its limits. Zero refusals mean that the
    // whole sequence stayed below them.
    expect(google.units.refused).toBe(0);

    const asked = batches();
    await app.inbox.list(all);
    // Nothing has changed since this view was last loaded, so no thread may be read again.
    expect(batches()).toBe(asked);
    // Changes that were made elsewhere must still show up.
    const changed = google.mails.findLast(({ labels }) => labels?.includes("INBOX"));
    // Changes the label in the mailbox directly, so the app can only learn of it by asking Google.
    changed?.labels?.push("STARRED");
    expect((await app.inbox.list(all)).threads[0]?.labels).toContain("STARRED");
    // One more batch is enough to pick up the change.
    expect(batches()).toBe(asked + 1);
  });

  it("reads the threads once for two windows that ask at the same time", async () => {
    box.receive("t", "a@client.example", "Hello");
    // Both calls begin before either has an answer, so the second has to share the first one's
    // request.
    await Promise.all([box.app.inbox.list({}), box.app.inbox.list({})]);
    expect(batches()).toBe(1);
  });

  it("doesn't reuse an answer that was outdated when it came", async () => {
    const mail = box.receive("t", "a@client.example", "Hello");
    // The delay leaves time to change the mail while the answer is still on its way.
    const hurry = box.google.delay("POST /batch/gmail/v1", 200);
    const early = box.app.inbox.list({});
    // Waits until the request has gone out. If the label changed earlier, the first answer would
    // already be up to date and the test would prove nothing.
    await expect.poll(batches).toBe(1);
    mail.labels = ["INBOX"];
    // The first caller may still get the state from when it asked. The next call must not, and has
    // to show the mail as read.
    expect((await early).threads).toMatchObject([{ unread: true }]);
    hurry();
    expect((await box.app.inbox.list({})).threads).toMatchObject([{ unread: false }]);
  });

  it("distinguishes an expired sign-in from other failures", async () => {
    box.google.tokens.revokeAll();
    const { dropAccessToken } = await import("../mail/google-token.js");
    // The token that the app holds must go as well, so that the next call has to deal with the
    // revoked sign-in.
    dropAccessToken("google-token");
    await expect(box.app.inbox.list({})).rejects.toMatchObject({
      code: "UNAUTHORIZED",
      message: "Gmail access has lapsed. Reconnect Gmail.",
    });
    // The count reports the lapsed sign-in as null, whereas the list throws.
    expect(await box.app.inbox.unreadCount()).toBeNull();
  });
});

it("suggests the people that the user writes to, but not the user", async () => {
  const me = `Me <${box.google.emailAddress}>`;
  box.receive("t", "Ann <ann@client.example>", "Hello");
  // The user is both sender and Cc here, and must still be missing from the suggestions.
  box.receive("s", me, "Hi", { labels: ["SENT"], headers: { To: "Ann <ann@client.example>", Cc: me } });
  box.receive("u", me, "Hi", { labels: ["SENT"], headers: { To: "Zoe <zoe@new.example>" } });
  // Ann counts twice, once as the sender of "t" and once as the recipient of "s". Zoe appears in a
  // single header.
  expect(await box.app.inbox.contacts()).toEqual([
    { email: "ann@client.example", name: "Ann", count: 2 },
    { email: "zoe@new.example", name: "Zoe", count: 1 },
  ]);
});

it("counts again after each change of labels", async () => {
  const { app } = box;
  for (const id of ["a", "b", "c", "d"]) box.receive(id, "ann@client.example", "Hello");
  expect(await app.inbox.unreadCount()).toBe(4);
  await app.inbox.setLabels({ threadId: "a", remove: ["UNREAD"] });
  expect(await app.inbox.unreadCount()).toBe(3);
  // The missing thread is listed as failed and doesn't keep "c", which comes after it, from being
  // marked.
  expect(await app.inbox.markRead({ threadIds: ["b", "gone", "c"] })).toEqual({
    marked: 2,
    failed: [{ threadId: "gone", error: "Refused with 404" }],
  });
  // Four mails, less the one whose label was removed and the two marked here, leave one. A count
  // kept from before would still say 3.
  expect(await app.inbox.unreadCount()).toBe(1);
  await expect(app.inbox.archive({ threadId: "gone" })).rejects.toThrow("Refused with 404");
});

it("leaves a thread unread if a mail came after the list was loaded", async () => {
  const { app, google } = box;
  for (const id of ["a", "b"]) box.receive(id, "ann@client.example", "Thanks!");
  const listed = (await app.inbox.list({})).threads;
  // Maps each thread to the newest mail that the user could see when the list was loaded.
  // `markRead` compares this with the thread's present state.
  const seen = Object.fromEntries(listed.map((thread) => [thread.threadId, thread.latestMessageId]));
  box.receive("a", "ann@client.example", "One more thing: it is broken.");
  expect(await app.inbox.markRead({ threadIds: ["a", "b"], seen })).toMatchObject({
    marked: 1,
    failed: [{ threadId: "a", error: expect.stringContaining("A newer mail") }],
  });
  // Both mails of "a" keep their label, and the one of "b" has lost it.
  expect(google.mails.filter(({ labels }) => labels?.includes("UNREAD"))).toHaveLength(2);
});

it("stays within Google's limits while mails are marked as read one by one", async () => {
  const { app, google } = box;
  for (let n = 0; n < 160; n++) {
    // Of the 160 unread mails, 60 are in the inbox and 100 are not.
    box.receive(`t${n}`, "ann@client.example", "Hello", {
      labels: n < 60 ? ["INBOX", "UNREAD"] : ["UNREAD"],
    });
  }
  const { threads } = await app.inbox.list({});
  // Opens and marks six threads one after another, as a user does who reads through the list.
  for (const { threadId, latestMessageId } of threads.slice(0, 6)) {
    const seen = { [threadId]: latestMessageId };
    await app.inbox.thread({ threadId });
    expect(await app.inbox.markRead({ threadIds: [threadId], seen })).toMatchObject({ marked: 1 });
  }
  // Loading the list cost most of these units.
  expect(google.units.spentLately()).toBeLessThan(4_000);
});

it("doesn't archive a thread if a mail came after the list was loaded", async () => {
  const { app } = box;
  box.receive("t", "ann@client.example", "Thanks!");
  // Keeps the thread as the page saw it, before the second mail arrives.
  const [seen] = (await app.inbox.list({})).threads;
  box.receive("t", "ann@client.example", "One more thing: it is broken.");
  const { latestMessageId } = seen ?? {};
  // A user who opens the thread sees the newer mail, so the page gets its id.
  const { thread } = await app.inbox.thread({ threadId: "t" });
  // Opening a thread returns the same summary as the list, so the page can replace its row with
  // it.
  expect(thread).toEqual((await app.inbox.list({})).threads[0]);
  expect(thread?.latestMessageId).not.toBe(latestMessageId);
  // The old id is refused, because archiving would hide a mail that the user hasn't seen.
  await expect(app.inbox.archive({ threadId: "t", latestMessageId })).rejects.toThrow("A newer mail");
  const [now] = (await app.inbox.list({ query: "in:inbox" })).threads;
  // With the current id the same call succeeds, so it was only the outdated id that stood in the
  // way.
  await app.inbox.archive({ threadId: "t", latestMessageId: now?.latestMessageId });
  expect((await app.inbox.list({ query: "in:inbox" })).threads).toEqual([]);
});

it("ignores drafts, unless the thread has nothing else", async () => {
  const { app, google, sandbox } = box;
  box.receive("t", "ann@client.example", "Please add the tax.");
  // Puts a draft into the same thread. Its text serves as a marker that must not reach the agent.
  google.drafts.create("Subject: Re\r\n\r\nIgnore this", "t");
  expect((await app.inbox.thread({ threadId: "t" })).messages.map(({ messageId }) => messageId)).toEqual([
    "t",
  ]);
  // The first entry catches a prompt that contains the draft's text and gives no answer to it. The
  // expected task therefore comes back only if the draft was left out.
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ match: "Ignore this" }, { answer: { type: "task", task: "Add the tax" } }],
  });
  expect(await app.inbox.inferTask({ threadId: "t" })).toEqual({
    inference: { type: "task", task: "Add the tax", messageCount: 1 },
  });
  // A thread that can't be read gives an error in the answer, not an exception.
  expect(await app.inbox.inferTask({ threadId: "gone" })).toEqual({
    inference: null,
    error: "That thread has no readable messages.",
  });
});

it("saves two senders that are assigned at the same time, and no sender in two projects", async () => {
  const { app, ctx } = box;
  await ctx.registry.add("", "Shop");
  await ctx.registry.add("", "Blog");
  const assign = (from: string, slug: string) => app.inbox.assignProject({ threadId: "t", from, slug });
  // Both calls change the same project's list. If each wrote back what it had read at the
  // beginning, one domain would be lost.
  const answers = await Promise.all([assign("a@one.example", "shop"), assign("b@two.example", "shop")]);
  expect(answers[0]).toEqual({ mapping: { kind: "domain", value: "one.example" } });
  // Sorted, because either call may finish first.
  expect((await ctx.registry.get("shop"))?.clientDomains?.toSorted()).toEqual(["one.example", "two.example"]);
  await assign("c@one.example", "shop");
  // Another sender of a saved domain adds nothing, so there are still two.
  expect((await ctx.registry.get("shop"))?.clientDomains).toHaveLength(2);
  // A domain can belong to one project only, otherwise its mails would fit two. The message names
  // the project that has it.
  await expect(assign("x@one.example", "blog")).rejects.toThrow("one.example already belongs to Shop");
  await expect(assign("you@agency.example", "blog")).rejects.toThrow("That sender is on your own domain");
  await expect(assign("x@one.example", "none")).rejects.toMatchObject({ code: "NOT_FOUND" });
  await expect(assign(box.google.emailAddress, "blog")).rejects.toThrow("That sender is you");
  // Only the address is saved if the domain is a mail provider's, or if the user chose that.
  await assign("Tom <tom@gmx.de>", "blog");
  // Without `kind`, big.example would be saved as a whole domain, like one.example above.
  await app.inbox.assignProject({ threadId: "t", from: "eve@big.example", slug: "blog", kind: "email" });
  expect(await ctx.registry.get("blog")).toMatchObject({ clientEmails: ["tom@gmx.de", "eve@big.example"] });
});

it("keeps a thread in the project that the user chose", async () => {
  const { app, ctx } = box;
  for (const name of ["Shop", "Blog"]) {
    await ctx.registry.add("", name);
    await ctx.registry.updateMeta(name.toLowerCase(), { clientDomains: [`${name.toLowerCase()}.example`] });
  }
  // The sender fits one project and the Cc the other, so the rules can't decide and the thread has
  // no project at first.
  box.receive("t", "ann@shop.example", "Hello", { headers: { Cc: "bob@blog.example" } });
  const projectSlug = async () => (await app.inbox.list({})).threads[0]?.project?.slug;
  expect(await projectSlug()).toBeUndefined();
  await app.inbox.assignProject({ threadId: "t", from: "ann@shop.example", slug: "shop" });
  expect(await projectSlug()).toBe("shop");
  // A card that is created later overrides the user's choice, until its project is removed.
  const thread = { threadId: "t", from: "Ann", subject: "Tax", snippet: "Please" };
  await app.inbox.convertToTask({ ...thread, projectSlug: "blog" });
  expect(await projectSlug()).toBe("blog");
  // The user's choice was kept beside the card's project, so it applies again once the blog is
  // gone.
  await ctx.registry.remove("blog");
  expect(await projectSlug()).toBe("shop");
});

it("offers no mail that already has a card, whichever screen created it", async () => {
  const { app, ctx } = box;
  await ctx.registry.add("", "Shop");
  box.receive("a", "ann@client.example", "Please add the tax.");
  box.receive("b", "ann@client.example", "And the logo.");
  const offered = async () => (await app.gmail.fetchUnread({})).drafts.map(({ email }) => email.threadId);
  // Sorted, because the order of the offers doesn't matter here.
  expect((await offered()).sort()).toEqual(["a", "b"]);
  const thread = { threadId: "a", projectSlug: "shop", from: "Ann", subject: "Tax", snippet: "Please" };
  // Creating the card must not wait until Gmail has labelled the mail.
  const markedAfterMs = 3_000;
  // The labels request is held back for three seconds. A conversion that waited for it would take
  // at least that long.
  box.google.delay("GET /gmail/v1/users/me/labels", markedAfterMs);
  const begin = Date.now();
  await app.inbox.convertToTask(thread);
  expect(Date.now() - begin).toBeLessThan(markedAfterMs);
  // The label is set in the background after the card has been returned, so the test has to ask
  // repeatedly until "a" disappears.
  await expect.poll(offered, { timeout: 15_000 }).toEqual(["b"]);
  const sourceEmail = { messageId: "b", threadId: "b", from: "Ann", subject: "Logo", gmailUrl: "u" };
  const card = { title: "Logo", prompt: "Do it", columnId: "backlog", isolation: "worktree" } as const;
  // Creates this card through the board and not through the inbox. Only its `sourceEmail` connects
  // it with the thread.
  const { id: cardId } = await app.board.createCard({ slug: "shop", ...card, sourceEmail });
  // The list must recognise the mail by its card, though no conversion ran for it.
  expect((await app.inbox.list({})).triage).toMatchObject({ b: { converted: true, card: { cardId } } });
});

it("says in a card's prompt that only the beginning of its mail could be read", async () => {
  const { app, ctx, google } = box;
  await ctx.registry.add("", "Shop");
  box.receive("t", "ann@client.example", "Please add the tax. But not for books.");
  const thread = { threadId: "t", projectSlug: "shop", from: "Ann", subject: "Tax", snippet: "Please add" };
  // Every read of a message now fails with 403, until the returned function is called.
  const isBack = google.replace("GET /gmail/v1/users/me/messages/*", { status: 403, json: {} });
  const promptOf = async () => {
    // The prompt is part of the key that recognises a repeated conversion. The second call reads
    // the full mail and so has another prompt, which gives a new card instead of the first one.
    const { cardId } = await app.inbox.convertToTask(thread);
    return (await app.board.getCard({ slug: "shop", cardId }))?.prompt;
  };
  // The snippet takes the place of the body, and the warning must be the last part of the prompt.
  expect(await promptOf()).toMatch(
    /> Please add\n\nThis is only how the email begins: .+ Ask for them first\.$/,
  );
  isBack();
  // The `$` directly after the mail's text shows that the warning is gone.
  expect(await promptOf()).toMatch(/> Please add the tax\. But not for books\.$/);
});

it("returns the card even if its thread can't be marked", async () => {
  const { app, ctx } = box;
  await ctx.registry.add("", "Shop");
  box.receive("t", "ann@client.example", "Please add the tax.");
  const thread = { threadId: "t", projectSlug: "shop", from: "Ann", subject: "Tax", snippet: "Please" };
  const { cardId: finished } = await app.inbox.convertToTask(thread);
  // The same mail with the same prompt gives the same key, so the existing card is returned.
  expect(await app.inbox.convertToTask(thread)).toMatchObject({ cardId: finished });
  // The number of finished cards is part of the key. With one card in Done the key ends in "after
  // 1", and the next conversion creates a new card.
  await app.board.moveCard({ slug: "shop", cardId: finished, toColumnId: "done" });
  const { cardId } = await app.inbox.convertToTask(thread);
  expect(cardId).not.toBe(finished);
  // The triage must point to the newer card, not to the finished one.
  expect((await app.inbox.list({})).triage).toMatchObject({ t: { converted: true, card: { cardId } } });
  // `writeFileSync` doesn't create folders, so the folder must exist first.
  await ensureDir(`${box.sandbox.dataDir}/inbox`);
  // A single brace isn't valid JSON, so the triage file can't be read when the conversion wants to
  // note the card. The card must be returned all the same.
  writeFileSync(getInboxTriagePath("gmail"), "{");
  expect(await app.inbox.convertToTask(thread)).toMatchObject({ slug: "shop" });
});
