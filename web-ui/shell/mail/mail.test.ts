import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { EmailDraft } from "../../../common/mail/email-draft.js";
import { subscribeToasts } from "../../kit/toast-store.js";
import type { CoworkItem } from "../cowork/cowork-items.js";
import { answerCalls } from "../page-server.fixture.js";
import { draftMail, saveDraftToGmail } from "./mail-actions.js";
import { type KeptMail, openMail, withBody } from "./mail-workflow.js";
import { addressToAdd, splitRecipients, suggestContacts, withRecipient } from "./recipients.js";

const DRAFT: EmailDraft = {
  to: "ann@client.example",
  subject: "Re: Hours",
  body: "Done.",
  bodyHtml: "<p>Done.</p>",
};

const item = (id: string, part: Partial<CoworkItem>): CoworkItem => ({
  ...{ id, type: "email", title: "", input: {}, status: "ready", createdAt: "", updatedAt: "" },
  ...part,
});

let sent: { name: string; input: unknown }[];
let threads = 0;
beforeEach(() => {
  sent = [];
  threads += 1;
});
afterEach(() => vi.unstubAllGlobals());

const threadOf = () => ({ threadId: `t${threads}`, messageId: "m", from: "Ann", subject: "Hours" });
const inputOf = (instruction: string, isTyped: boolean) => ({
  to: "Ann",
  tone: "Warm",
  instruction,
  isTyped,
});
const reply = (instruction = 'Reply to "Hours".', isTyped = false) =>
  openMail({ thread: threadOf(), knowledge: ["p1"], input: inputOf(instruction, isTyped) });

function answer(answers: Record<string, (input: never) => unknown>): void {
  const noted = Object.entries(answers).map(([name, give]) => [
    name,
    (input: never) => {
      sent.push({ name, input });
      return give(input);
    },
  ]);
  answerCalls(Object.fromEntries(noted));
}

const toasts = () => {
  let texts: string[] = [];
  subscribeToasts((all) => {
    texts = all.map(({ message }) => message);
  })();
  return texts;
};

describe("a mail under way", () => {
  it("is there again when it is opened again, with its draft", async () => {
    let release = (_: CoworkItem) => {};
    answer({ "coworker.runEmail": () => new Promise<CoworkItem>((settle) => (release = settle)) });
    const mail = reply();
    const drafting = draftMail(mail, "reply");
    await vi.waitFor(() => expect(sent).toHaveLength(1));
    expect(sent[0]?.input).toEqual({
      ...{ mode: "reply", threadId: `t${threads}`, messageId: "m", subject: "Hours" },
      ...{ instruction: 'Reply to "Hours".', tone: "Warm", knowledgeProjectSlugs: ["p1"] },
    });
    expect(reply().get().stage).toBe("working");
    release(item("a1", { output: DRAFT }));
    await drafting;
    expect(reply()).toBe(mail);
    expect(mail.get()).toMatchObject({ stage: "review", itemId: "a1", draft: DRAFT });
    // Also from Cowork's list.
    expect(openMail({ item: item("a1", { output: DRAFT }) })).toBe(mail);
  });

  it.each([
    ["failed", item("a", { status: "failed", error: "No words." }), "No words."],
    [
      "failed without a word",
      item("a", { status: "failed" }),
      "Draft failed. Try rephrasing your instruction.",
    ],
    ["gave nothing", item("a", {}), "Draft returned no content. Try again."],
  ])("asks again when the agent %s", async (_, answered, error) => {
    answer({ "coworker.runEmail": () => answered });
    const mail = reply();
    await draftMail(mail, "reply");
    expect(mail.get()).toMatchObject({ stage: "ask", error, instruction: 'Reply to "Hours".' });
  });

  it("takes words that were typed since as a new request, and no suggestion for them", () => {
    const mail = reply("Say no.", true);
    mail.change({ stage: "review", draft: DRAFT, instruction: "Say no, kindly." });
    expect(reply("Say no.", true).get().stage).toBe("review");
    expect(reply().get()).toMatchObject({ stage: "review", instruction: "Say no, kindly." });
    expect(reply("Say yes.", true).get()).toMatchObject({
      stage: "ask",
      instruction: "Say yes.",
      draft: DRAFT,
    });
  });

  it("opens an item with a draft in review, whatever became of it, and others with their request", () => {
    const input = {
      mode: "reply",
      threadId: "t",
      messageId: "m",
      instruction: "Say yes",
      tone: "Own",
      to: 1,
    };
    const failed = { status: "failed", error: "Gmail said no", input };
    expect(openMail({ item: item("b1", { ...failed, output: DRAFT }) }).get()).toMatchObject({
      ...{ stage: "review", error: "Gmail said no", draft: DRAFT, instruction: "Say yes", mode: "reply" },
      thread: { threadId: "t", messageId: "m" },
    });
    expect(openMail({ item: item("b2", { status: "failed", input: null }) }).get()).toMatchObject({
      ...{ stage: "ask", error: "This task failed.", mode: "compose", tone: "Friendly", recipients: "" },
    });
  });
});

it("leaves an item what it was when it is drafted again", async () => {
  const old = item("c1", { output: DRAFT, input: { instruction: "Say yes" } });
  answer({ "coworker.runEmail": () => item("c2", { output: { ...DRAFT, body: "Yes!" } }) });
  const mail = openMail({ item: old });
  await draftMail(mail, "compose");
  expect(mail.get().draft?.body).toBe("Yes!");
  expect(openMail({ item: old }).get().draft?.body).toBe("Done.");
  expect(openMail({ item: item("c2", {}) })).toBe(mail);
});

describe("saving a draft", () => {
  const reviewed = (): KeptMail => {
    const mail = reply();
    mail.change({ stage: "review", itemId: "a1", draft: withBody(DRAFT, "Done, and tested.") });
    return mail;
  };

  it("sends the user's own text alone, shows it in Gmail, and forgets the mail", async () => {
    answer({
      "coworker.updateEmailDraft": () => item("a1", {}),
      "coworker.saveEmailDraft": () => item("a1", { status: "sent", links: { gmailDraftId: "d1" } }),
      "config.openLink": () => ({ ok: true }),
    });
    vi.stubGlobal("location", { href: "http://page.test/" });
    const mail = reviewed();
    expect(await saveDraftToGmail(mail)).toBe(true);
    const { bodyHtml: _, ...plain } = DRAFT;
    expect(sent[0]?.input).toEqual({ id: "a1", draft: { ...plain, body: "Done, and tested." } });
    expect(toasts()).toContain("Draft saved to Gmail");
    expect(reply()).not.toBe(mail);
  });

  it("keeps it when Gmail refuses", async () => {
    answer({
      "coworker.updateEmailDraft": () => item("a1", {}),
      "coworker.saveEmailDraft": () => item("a1", { status: "failed", error: "Mailbox full" }),
    });
    const mail = reviewed();
    expect(await saveDraftToGmail(mail)).toBe(false);
    expect(toasts()).toContain("Mailbox full");
    expect(reply()).toBe(mail);
    expect(mail.get()).toMatchObject({
      stage: "review",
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

  it("are suggested by name or address, unless they are there already", () => {
    const emails = (taken: string[], typed: string) =>
      suggestContacts(contacts, taken, typed).map(({ email }) => email);
    expect(emails([], " LEE")).toEqual(["ann@client.example", "leeds@council.example"]);
    expect(emails(["Ann@Client.example"], "")).toEqual(["leeds@council.example"]);
  });

  it("are added once, in lower case", () => {
    expect(splitRecipients(" a@x , ,b@x")).toEqual(["a@x", "b@x"]);
    expect(withRecipient(["Ann@x"], " ANN@x ")).toEqual(["Ann@x"]);
    expect(withRecipient(["Ann@x"], "Bob@X")).toEqual(["Ann@x", "bob@x"]);
    expect(addressToAdd("lee", contacts)).toBe("ann@client.example");
    expect(addressToAdd("lee@new.example", contacts)).toBe("lee@new.example");
  });
});
