/*
 * Tests the Gmail source against the test bench's Google account. A test fills `google.mails`,
 * lists the mails with `headers`, and passes a listed item to `read` if it needs the text.
 * `google.replace` changes how one endpoint answers. The table test calls `isOfDomains` directly.
 */
import { beforeEach, expect, it } from "vitest";
import { type GoogleAccount, openGoogleAccount, openSandbox } from "../../../../test/bench/index.js";
import { googleServices } from "../../../integrations/google-services.js";
import { type BrainLoadItem, isOfDomains } from "../item.js";
import { gmailSource } from "./mail-source.js";
import { Pacer } from "./pacer.js";

let google: GoogleAccount;
beforeEach(async () => {
  google = await openGoogleAccount();
  openSandbox({ apply: true, env: google.env });
});

const domains = ["acme.test"];
const at = Date.parse("2026-02-03T22:00:00Z");

function source() {
  const token = async () => "google-token";
  // Allows 1e8 units at once, while reading a mail takes 20 and its thread 40, so the tests never
  // wait for the pacer.
  return gmailSource({ google: googleServices, token, pacer: new Pacer(1e9, 1e8) });
}

function addMail(id: string, body: string, headers: Record<string, string> = {}, labels?: string[]): void {
  // Each mail is one second later than the one before, and all share a thread, so the order of the
  // calls is the order in the thread.
  const time = at + google.mails.length * 1_000;
  const usual = {
    From: "Bo <Bo@Acme.test>",
    To: "us@team.test",
    Subject: " Stock ",
    "Message-ID": `<${id}@acme>`,
  };
  google.mails.push({ id, threadId: "t", at: time, headers: { ...usual, ...headers }, body, labels });
}

/**
 * Creates a new source each time, so no thread or blocked keys are remembered from an earlier
 * read.
 */
function read(item: BrainLoadItem, blocked: string[] = []) {
  if (item.unread?.source !== "mail") throw new Error("Nothing to read.");
  return source().read(item, item.unread, domains, async () => new Set(blocked));
}

// An entry without "@" also covers subdomains, but only after a dot. An entry with "@" must equal
// the whole address, ignoring case.
it.each([
  ["bo@acme.test", ["Acme.test"], true],
  ["bo@shop.acme.test", ["acme.test"], true],
  ["bo@notacme.test", ["acme.test"], false],
  ["Ann@mail.test", ["ann@Mail.test"], true],
  ["joann@mail.test", ["ann@mail.test"], false],
  ["x@sub.mail.test", ["ann@mail.test"], false],
])("checks whether %s matches %j: %s", (address, clients, isOne) => {
  expect(isOfDomains(address, clients)).toBe(isOne);
});

it("reads the subject, date and participants of each mail", async () => {
  // 09:00 at +1100 is 22:00 UTC on the day before, the same moment as `at`. This shows that the
  // sender's day wins, while the second mail has no Date header and falls back to its received
  // time.
  addMail("m1", "x", { Date: "Wed, 4 February 2026 09:00:00 +1100" });
  addMail("m2", "x", { "Message-ID": "", "List-Unsubscribe": "<x>" });
  // `headers` keeps only mails later than `since`, so `at` itself would exclude the first mail.
  const { items, failures } = await source().headers(domains, { labelIds: [], query: "" }, at - 1);
  expect(failures).toEqual([]);
  expect(items).toMatchObject([
    {
      key: "gmail:<m1@acme>",
      title: "Stock",
      date: "2026-02-04",
      participants: ["bo@acme.test", "us@team.test"],
      bulk: false,
      url: "https://mail.google.com/mail/u/0/#search/rfc822msgid%3Am1%40acme",
    },
    { key: "gmail:id:m2", date: "2026-02-03", bulk: true, url: "https://mail.google.com/mail/u/0/#all/t" },
  ]);
});

it("searches all labels, and returns each mail once", async () => {
  addMail("m1", "x", {}, ["A", "B"]);
  addMail("m2", "x", {}, ["B"]);
  addMail("m3", "x", {}, ["C"]);
  // The first mail is found under both labels, but must appear once.
  const { items } = await source().headers(domains, { labelIds: ["A", "B"], query: "" }, at - 1);
  expect(items.map(({ key }) => key)).toEqual(["gmail:<m1@acme>", "gmail:<m2@acme>"]);
});

it("adds earlier mails from and to the client, except blocked ones", async () => {
  addMail("m1", "First.");
  addMail("m2", "Ours.", { From: "us@team.test", To: "us@team.test" });
  addMail("m3", "Secret.");
  addMail("m4", "Third.");
  addMail("m5", "Now.");
  const { items } = await source().headers(domains, { labelIds: [], query: "" }, at - 1);
  // The newest mail comes last, so the other four count as earlier ones.
  const last = items.at(-1);
  expect(last && (await read(last, ["gmail:<m3@acme>"]))).toMatchObject({
    text: "Now.\n\n--- Earlier in the thread ---\nThird.\n\nFirst.",
  });
});

it("doesn't blame a mail if Google doesn't answer", async () => {
  addMail("m1", "x");
  const { items } = await source().headers(domains, { labelIds: [], query: "" }, at - 1);
  const [item] = items;
  if (!item) throw new Error("No mail was found.");
  // Only fetching the full mail fails here. The check that follows uses the batch endpoint, which
  // still answers, so the reason stays "read-error" until that is dropped, too.
  google.replace("GET /gmail/v1/users/me/messages/m1", { drop: true });
  expect(await read(item)).toMatchObject({ key: item.key, reason: "read-error" });
  google.replace("POST /batch/gmail/v1", { drop: true });
  expect(await read(item)).toMatchObject({ key: item.key, reason: "rate-limited" });
});
