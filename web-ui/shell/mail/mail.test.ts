/*
 * Tests the mail dialog's logic without rendering it, from opening a mail through drafting and
 * correcting it to saving it to Gmail, and then the helpers for recipients and label names. A test
 * opens a mail, works on it through the returned handle, and often opens it again to see what was
 * kept. Opened mails outlive a test, so a fresh thread id per test keeps replies apart. Server
 * calls get canned answers and are noted in a shared list that starts empty for each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { EmailDraft } from "../../../common/mail/email-draft.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { readItem } from "../../../common/records/cowork-items.js";
import { subscribeToasts } from "../../kit/toast-store.js";
import type { CoworkItem } from "../cowork/cowork-items.js";
import { answerCalls } from "../page-server.fixture.js";
import { labelName } from "./label-name.js";
import { draftMail, saveDraftToGmail } from "./mail-actions.js";
import {
  earlierDraft,
  earlierRequest,
  initialMail,
  type MailFields,
  type MailToBegin,
  mailDrafts,
  modeOf,
  openMail,
  withBody,
  workOf,
} from "./mail-workflow.js";
import { addressToAdd, splitRecipients, suggestContacts, withRecipient } from "./recipients.js";

const DRAFT: EmailDraft = {
  to: "ann@client.example",
  subject: "Re: Hours",
  body: "Done.",
  bodyHtml: "<p>Done.</p>",
};

/**
 * Fills in a ready email item with no output, so that a test names only the properties it is
 * about. `readItem` turns the raw record into the form that the client works with.
 */
const item = (id: string, part: Partial<CoworkerItem>) =>
  readItem({
    ...{ id, type: "email", title: "", input: {}, status: "ready", createdAt: "", updatedAt: "" },
    ...part,
  });

let sent: { name: string; input: unknown }[];
/**
 * Never set back to 0. If two tests shared a thread id, `reply()` in the second could find the
 * mail that the first one left behind.
 */
let threads = 0;
beforeEach(() => {
  sent = [];
  threads += 1;
});
afterEach(() => vi.unstubAllGlobals());

/** Opens a mail in the same way as its dialog. */
function open(begin: MailToBegin) {
  // Gives the same key when the same mail is opened twice, which is what lets a test reopen one.
  // The edits below hang on this key and not on the returned handle.
  const mailKey = openMail(begin);
  const entry = mailDrafts.entryOf(mailKey);
  entry.follow(initialMail(begin));
  // A function, because the edits change after opening. They are spread last, so what the user
  // typed wins over the initial values.
  const fields = () => ({ ...initialMail(begin), ...entry.edits.typed });
  const mode = modeOf(begin);
  const suggested = initialMail(begin).instruction;
  return {
    mailKey,
    get: () => ({ ...fields(), ...workOf(mailKey).get(), mode }),
    change: (part: Partial<MailFields>) => entry.change(part),
    draft: () => draftMail({ mailKey, mode, fields: fields(), suggested }),
    save: () => saveDraftToGmail(mailKey, fields()),
  };
}

const threadOf = (messageId = "m") => ({ threadId: `t${threads}`, messageId, from: "Ann", subject: "Hours" });
const inputOf = (instruction: string, isTyped: boolean) => ({
  to: "Ann",
  tone: "Warm",
  instruction,
  isTyped,
});
/**
 * Within one test, each call without arguments opens the same mail again, because the thread and
 * message ids are equal. Tests therefore use it both to start a mail and to reopen it.
 */
const reply = (instruction = 'Reply to "Hours".', isTyped = false) =>
  open({ thread: threadOf(), knowledge: ["p1"], input: inputOf(instruction, isTyped) });

function answer(answers: Record<string, (input: never) => unknown>): void {
  const noted = Object.entries(answers).map(([name, give]) => [
    name,
    (input: never) => {
      // Noted before the answer is computed, so a call shows up in `sent` even while its answer is
      // still pending.
      sent.push({ name, input });
      return give(input);
    },
  ]);
  answerCalls(Object.fromEntries(noted));
}

const toasts = () => {
  let texts: string[] = [];
  // Subscribes and unsubscribes at once. This works because the callback gets the current toasts
  // during the subscription itself, so `texts` is filled before it is returned.
  subscribeToasts((all) => {
    texts = all.map(({ message }) => message);
  })();
  return texts;
};

describe("an unfinished mail", () => {
  it("is still there with its draft when it is opened again", async () => {
    let release = (_: CoworkItem) => {};
    answer({ "coworker.runEmail": () => new Promise<CoworkItem>((settle) => (release = settle)) });
    const mail = reply();
    const drafting = mail.draft();
    // The request goes out asynchronously, and `release` is replaced only when it arrives. Calling
    // it sooner would run the empty placeholder, and `drafting` would never settle.
    await vi.waitFor(() => expect(sent).toHaveLength(1));
    expect(sent[0]?.input).toEqual({
      ...{ mode: "reply", threadId: `t${threads}`, messageId: "m", subject: "Hours" },
      ...{ instruction: 'Reply to "Hours".', tone: "Warm", knowledgeProjectSlugs: ["p1"] },
    });
    expect(reply().get().isDrafting).toBe(true);
    release(item("a1", { output: DRAFT }));
    await drafting;
    expect(reply().get()).toMatchObject({ isAsking: false, itemId: "a1", draft: DRAFT });
    // The mail also opens from Cowork's list, with the user's corrections.
    mail.change({ draft: withBody(DRAFT, "Done!") });
    // The item's own output still says "Done.", so "Done!" can only come from the edits of the
    // mail that is already linked to item a1.
    expect(open({ item: item("a1", { output: DRAFT }) }).get().draft?.body).toBe("Done!");
  });

  it("answers the newest mail of a thread, with the projects that were selected for it", () => {
    const first = reply();
    first.change({ instruction: "Say yes.", knowledge: ["p1", "p2"] });
    // The same thread with a newer message is a mail of its own. It starts with its own
    // instruction and projects, and the earlier request is offered separately.
    const next = open({ thread: threadOf("m2"), knowledge: [], input: inputOf("Reply.", false) });
    expect(next.get()).toMatchObject({
      ...{ thread: { messageId: "m2" }, instruction: "Reply.", knowledge: [] },
    });
    expect(earlierRequest(next.mailKey, next.get().thread)).toBe("Say yes.");
    expect(reply().get()).toMatchObject({ instruction: "Say yes.", knowledge: ["p1", "p2"] });
  });

  it("opens the draft for an earlier mail with the user's corrections", () => {
    const first = reply();
    first.change({ itemId: "a1", draft: withBody(DRAFT, "Yes, we open at nine.") });
    const next = open({ thread: threadOf("m2"), input: inputOf("Reply.", false) });
    expect(next.get().draft).toBeNull();
    // Returns what is needed to open the earlier mail, not the draft itself, so the result goes
    // straight to `open`.
    const earlier = earlierDraft(next.mailKey, next.get().thread);
    expect(open(earlier ?? {})).toMatchObject({ mailKey: first.mailKey });
    expect(open(earlier ?? {}).get()).toMatchObject({
      ...{ isAsking: false, itemId: "a1", draft: { body: "Yes, we open at nine." } },
      thread: { messageId: "m" },
    });
    // A mail doesn't count as its own earlier draft.
    expect(earlierDraft(first.mailKey, first.get().thread)).toBeNull();
  });

  it.each([
    ["failed", item("a", { status: "failed", error: "No words." }), "No words."],
    [
      "failed without a word",
      item("a", { status: "failed" }),
      "Draft failed. Try rephrasing your instruction.",
    ],
    ["gave nothing", item("a", {}), "Draft returned no content. Try again."],
  ])("asks again if the agent %s", async (_, answered, error) => {
    answer({ "coworker.runEmail": () => answered });
    const mail = reply();
    await mail.draft();
    expect(mail.get()).toMatchObject({ isAsking: true, error, instruction: 'Reply to "Hours".' });
  });

  it("treats words that the user has typed since as a new request, but not a new suggestion", () => {
    const mail = reply("Say no.", true);
    mail.change({ draft: DRAFT, instruction: "Say no, kindly." });
    // The instruction now reads "Say no, kindly.", but the mail was opened with the same typed
    // words as before, so this is no new request and the review stays. An untyped suggestion
    // doesn't replace the instruction either. Only "Say yes.", typed and different, leads back to
    // asking, and even then the old draft is kept.
    expect(reply("Say no.", true).get().isAsking).toBe(false);
    expect(reply().get()).toMatchObject({ isAsking: false, instruction: "Say no, kindly." });
    expect(reply("Say yes.", true).get()).toMatchObject({
      isAsking: true,
      instruction: "Say yes.",
      draft: DRAFT,
    });
  });

  it("opens an item with a draft for review, even if saving it failed, and any other item with its request", () => {
    // An item's input isn't bound to the expected types, so `to` is a number here and opening has
    // to cope with it. The second item below has no input at all and falls back to the defaults of
    // a new mail.
    const input = {
      mode: "reply",
      threadId: "t",
      messageId: "m",
      instruction: "Say yes",
      tone: "Own",
      to: 1,
    };
    const failed = { status: "failed", error: "Gmail said no", input };
    expect(open({ item: item("b1", { ...failed, output: DRAFT }) }).get()).toMatchObject({
      ...{ isAsking: false, error: "Gmail said no", draft: DRAFT, instruction: "Say yes", mode: "reply" },
      thread: { threadId: "t", messageId: "m" },
    });
    expect(open({ item: item("b2", { status: "failed", input: null }) }).get()).toMatchObject({
      ...{ draft: null, error: "This task failed.", mode: "compose", tone: "Friendly", recipients: "" },
    });
  });
});

it("keeps the old item's draft when its mail is drafted again", async () => {
  const old = item("c1", { output: DRAFT, input: { instruction: "Say yes" } });
  answer({ "coworker.runEmail": () => item("c2", { output: { ...DRAFT, body: "Yes!" } }) });
  const mail = open({ item: old });
  await mail.draft();
  expect(mail.get().draft?.body).toBe("Yes!");
  expect(open({ item: old }).get().draft?.body).toBe("Done.");
  // Drafting again produced item c2, and the mail now belongs to that one. Item c1 therefore opens
  // with its own output again, while c2 leads to the mail that was just drafted.
  expect(open({ item: item("c2", {}) }).mailKey).toBe(mail.mailKey);
});

describe("saving a draft", () => {
  // The tests run without a page, and saving listens on `document` for signs that the user is
  // busy. A bare event target is enough for that.
  beforeEach(() => vi.stubGlobal("document", new EventTarget()));
  const reviewed = () => {
    const mail = reply();
    // Sets the item and draft directly instead of asking the agent, so `sent` holds nothing but
    // the calls that saving makes.
    mail.change({ itemId: "a1", draft: withBody(DRAFT, "Done, and tested.") });
    return mail;
  };

  it("sends only the user's own text, offers to open Gmail if they are busy elsewhere, and forgets the mail", async () => {
    answer({
      "coworker.updateEmailDraft": () => item("a1", {}),
      "coworker.saveEmailDraft": () => item("a1", { status: "sent", links: { gmailDraftId: "d1" } }),
      "config.openLink": () => ({ ok: true }),
    });
    vi.stubGlobal("location", { href: "http://page.test/" });
    const mail = reviewed();
    const saving = mail.save();
    // Must happen between starting the save and awaiting it. The key press counts as the user
    // being busy elsewhere, so Gmail isn't opened and a toast appears instead.
    document.dispatchEvent(new Event("keydown"));
    expect(await saving).toBe(true);
    expect(sent.map(({ name }) => name)).not.toContain("config.openLink");
    // Correcting the body drops `bodyHtml`, because the old HTML would still contain "Done." and
    // contradict the new text.
    const { bodyHtml: _, ...plain } = DRAFT;
    expect(sent[0]?.input).toEqual({ id: "a1", draft: { ...plain, body: "Done, and tested." } });
    expect(toasts()).toContain("Draft saved to Gmail");
    expect(reply().get().draft).toBeNull();
  });

  it("keeps the draft if Gmail refuses it", async () => {
    answer({
      "coworker.updateEmailDraft": () => item("a1", {}),
      "coworker.saveEmailDraft": () => item("a1", { status: "failed", error: "Mailbox full" }),
    });
    const mail = reviewed();
    expect(await mail.save()).toBe(false);
    expect(toasts()).toContain("Mailbox full");
    expect(reply().get()).toMatchObject({
      isSaving: false,
      draft: { body: "Done, and tested." },
    });
  });
});

describe("recipients", () => {
  const contacts = [
    { email: "ann@client.example", name: "Ann Lee", count: 3 },
    { email: "leeds@council.example", name: null, count: 1 },
  ];

  it("are suggested by name or address, unless they were already added", () => {
    const emails = (taken: string[], typed: string) =>
      suggestContacts(contacts, taken, typed).map(({ email }) => email);
    // The query is trimmed and lowercased to "lee". It matches the first contact by the name "Ann
    // Lee" and the second, which has no name, by its address.
    expect(emails([], " LEE")).toEqual(["ann@client.example", "leeds@council.example"]);
    expect(emails(["Ann@Client.example"], "")).toEqual(["leeds@council.example"]);
  });

  it("are added once, in lower case", () => {
    expect(splitRecipients(" a@x , ,b@x")).toEqual(["a@x", "b@x"]);
    expect(withRecipient(["Ann@x"], " ANN@x ")).toEqual(["Ann@x"]);
    expect(withRecipient(["Ann@x"], "Bob@X")).toEqual(["Ann@x", "bob@x"]);
    // Without an "@" the text stands for the first contact in the list. With one it is taken as
    // typed, even though "lee" would match a contact.
    expect(addressToAdd("lee", contacts)).toBe("ann@client.example");
    expect(addressToAdd("lee@new.example", contacts)).toBe("lee@new.example");
  });
});

// Gmail's own labels get a readable name. "CLIENTS" keeps its capitals because its id shows that
// it is the user's label, and a name that equals an unknown id is shown unchanged.
it.each([
  ["CATEGORY_PERSONAL", "CATEGORY_PERSONAL", "Primary"],
  ["CATEGORY_UPDATES", "CATEGORY_UPDATES", "Updates"],
  ["STARRED", "STARRED", "Starred"],
  ["Label_7", "CLIENTS", "CLIENTS"],
  ["Label_8", "Label_8", "Label_8"],
])("shows Gmail's label %s with the name %s as %s", (id, name, shown) => {
  expect(labelName({ id, name })).toBe(shown);
});
