/*
 * Tests the Google integrations against a simulated account that records the requests it gets.
 * Each test starts with a new account and a new sandbox that is connected to it. A test adds mails
 * or files to the account, or replaces one of its answers, then calls the real code and checks
 * both the result and the recorded requests. The tables near the end test how the text and the
 * HTML of a mail are chosen, and need no request.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { GOOGLE_DOCUMENT } from "../../test/bench/google.js";
import {
  cpuTime,
  type GoogleAccount,
  openGoogleAccount,
  openSandbox,
  type Sandbox,
} from "../../test/bench/index.js";
import type { MailPart } from "../agents/google-services.js";
import { createAppCaller } from "../api/app-router.js";
import { createServerContext } from "../boot/create-server-context.js";
import { ServiceUnreachableError } from "../lib/outside-fetch.js";
import { downloadDriveFile, searchDriveFiles } from "./drive/drive-files.js";
import { getMessagesMetadata } from "./gmail/gmail-batch.js";
import { gmailFetch, hitsSendEndpoint } from "./gmail/gmail-fetch.js";
import { getGmailThread, listGmailMessages } from "./gmail/gmail-messages.js";
import { messageBodyHtml, messageBodyText } from "./gmail/mail-text.js";
import { GOOGLE_SCOPES } from "./mail/google-credentials.js";
import { dropAccessToken, getGmailAccessToken } from "./mail/google-token.js";

let google: GoogleAccount;
let sandbox: Sandbox;
// The account must be open before the sandbox, because the sandbox takes its environment from it.
// The credentials then go into the sandbox's data folder.
beforeEach(async () => {
  google = await openGoogleAccount();
  sandbox = openSandbox({ apply: true, env: google.env });
  google.connect(sandbox.dataDir);
  // The access token is kept in memory between calls. Without this, a token from the test before
  // would remain, and the counts of token requests would be wrong.
  dropAccessToken("google-token");
});
/**
 * A function, because the sandbox and its folder are different in each test.
 */
const credentials = () => join(sandbox.dataDir, "google/credentials.json");
const tokenCalls = () => google.requests.filter(({ path }) => path === "/token").length;
/**
 * Puts every mail into the thread "t" and uses the id as its text, so a test can find all of them
 * with one thread id.
 */
const mail = (id: string) => ({ id, threadId: "t", at: 5_000, headers: { From: "a@acme.test" }, body: id });

describe("the access token", () => {
  it("is renewed once for all callers, and again after Google refused it", async () => {
    // Both calls start before either has an answer. The count of 1 further down shows that they
    // shared one token request.
    expect(await Promise.all([getGmailAccessToken(), getGmailAccessToken()])).toEqual([
      "google-token",
      "google-token",
    ]);
    // Applies to one request only, so the second search gets the account's normal answer.
    google.replace("GET /gmail/v1/users/me/messages", { status: 401, json: {}, times: 1 });
    const search = { query: "from:acme.test", maxResults: 1 };
    // A 401 isn't repeated, because `RetryWaits` has no wait for it. It makes `gmailFetch` drop
    // the token, so the next search has to request a second one.
    await expect(listGmailMessages(search)).rejects.toMatchObject({ status: 401 });
    expect(tokenCalls()).toBe(1);
    expect(await listGmailMessages(search)).toEqual({ ids: [] });
    expect(tokenCalls()).toBe(2);
  });

  it("marks an account that Google refuses, and doesn't restore one that was removed", async () => {
    const { integrations } = createAppCaller(createServerContext(defaultConfig()));
    expect(await integrations.readiness()).toMatchObject({ gmail: { ok: true } });
    google.replace("POST /token", { status: 400, json: { error: "invalid_grant" } });
    await expect(getGmailAccessToken()).rejects.toMatchObject({ code: "reauth-required" });
    // The refresh token stays in the file. Only the mark shows that it no longer works.
    expect(JSON.parse(readFileSync(credentials(), "utf8"))).toMatchObject({
      refreshToken: "refresh",
      invalid: true,
    });
    expect(await integrations.readiness()).toMatchObject({ gmail: { ok: false } });
    // The delay leaves time to delete the credentials while the renewal is still waiting for its
    // answer.
    google.replace("POST /token", { status: 400, json: { error: "invalid_grant" }, delayMs: 100 });
    const renewal = getGmailAccessToken();
    // The refused renewal above was the first token request. Waiting for the second makes sure
    // that the file is deleted during the renewal, not before it.
    await expect.poll(tokenCalls).toBe(2);
    rmSync(credentials());
    await expect(renewal).rejects.toThrow();
    // The refusal must not write the mark into a new file, because that would bring the removed
    // account back.
    expect(() => readFileSync(credentials())).toThrow("ENOENT");
    await expect(getGmailAccessToken()).rejects.toThrow("Gmail is not connected.");
  });
});

describe("Gmail", () => {
  const waits: number[] = [];
  // Notes each wait instead of pausing, so the test can check more than a minute of waits at once.
  const options = { sleep: async (ms: number) => void waits.push(ms) };
  beforeEach(() => {
    waits.length = 0;
  });

  // The escaped cases show why the path is decoded and then normalized: "%73END" becomes "sEND",
  // and "x/..%2fsend" becomes "x/../send", which leads to "messages/send". In the batch, the
  // address is the second word of a line. "messages/sender" is allowed because the pattern needs
  // the word to end after "send".
  it.each([
    ["https://x.test/gmail/v1/users/me/messages/send", undefined, true],
    ["https://x.test/gmail/v1/users/me/drafts%2Fsend?a=1", undefined, true],
    ["https://x.test/gmail/v1/users/me/messages/%73END", undefined, true],
    ["https://x.test/gmail/v1/users/me/messages/x/..%2fsend", undefined, true],
    ["https://x.test/batch", "--b\r\nPOST /gmail/v1/users/me/messages/send\r\n", true],
    ["no address", undefined, true],
    ["https://x.test/gmail/v1/users/me/drafts", '{"message":{}}', false],
    ["https://x.test/gmail/v1/users/me/messages/sender", undefined, false],
  ])("checks whether %j would send mail", async (url, body, isSend) => {
    expect(hitsSendEndpoint(url, body)).toBe(isSend);
    if (isSend) await expect(gmailFetch(url, { body })).rejects.toMatchObject({ status: 0 });
    // Not even a token was requested, because the check comes before it.
    expect(google.requests).toEqual([]);
  });

  it("waits long after a rate limit, and briefly after a server error", async () => {
    // Two failures use up both short waits, 250 and 500, and the third attempt succeeds.
    google.replace("GET /gmail/v1/users/me/threads/t", { status: 503, times: 2 });
    google.mails.push(mail("m"));
    expect((await getGmailThread("t", options)).messages).toHaveLength(1);
    // Without `times`, this answer stays. The request is sent five times, with the four long waits
    // in between, and then the error is thrown.
    google.replace("GET /gmail/v1/users/me/threads/t", { status: 429 });
    await expect(getGmailThread("t", options)).rejects.toMatchObject({ status: 429, rateLimited: true });
    expect(waits).toEqual([250, 500, 5_000, 10_000, 20_000, 30_000]);
  });

  it("reads many headers in groups, leaves out deleted mails, and refuses an id that contains a path", async () => {
    const ids = Array.from({ length: 45 }, (_, index) => `m${index}`);
    // Leaves out "m0", which therefore stands for a deleted mail. The other 44 must come back, in
    // any order, from three batch requests.
    google.mails.push(...ids.slice(1).map(mail));
    const found = await getMessagesMetadata(ids, options);
    expect(new Set(found.map(({ id }) => id))).toEqual(new Set(ids.slice(1)));
    expect(google.requests.filter(({ path }) => path === "/batch/gmail/v1")).toHaveLength(3);
    await expect(getGmailThread("18c/trash?")).rejects.toThrow('Invalid Gmail id: "18c/trash?"');
  });
});

describe("Drive", () => {
  const options = { token: "google-token" };
  const file = { id: "f", name: "Film", mimeType: "video/mp4" };

  it("reads all pages, also of shared drives", async () => {
    // Three files don't fit on one page of two, so the search has to follow the page token to find
    // the third.
    google.pageSize = 2;
    for (const id of ["a", "b", "c"])
      google.files.push({ ...file, id, modifiedTime: "2026-02-03T00:00:00Z" });
    expect(await searchDriveFiles("modifiedTime > '2026-01-01'", options)).toHaveLength(3);
    expect(google.requests[0]?.query).toMatchObject({
      supportsAllDrives: "true",
      includeItemsFromAllDrives: "true",
    });
  });

  it("lists the pictures and documents in a folder, and copies them to the design uploads", async () => {
    const ctx = createServerContext(defaultConfig());
    const app = createAppCaller(ctx);
    const url = "https://drive.google.com/drive/u/1/folders/client-folder";
    // The connection from `beforeEach` has no Drive access. The next line connects again with
    // `GOOGLE_SCOPES`, which includes it.
    await expect(app.drive.listFolder({ url })).rejects.toThrow("This Google sign-in has no Drive access.");
    google.connect(sandbox.dataDir, GOOGLE_SCOPES);
    const inFolder = { parent: "client-folder", modifiedTime: "2026-01-01T00:00:00Z", content: "bytes" };
    google.files.push(
      { ...inFolder, id: "logo", name: "Logo.png", mimeType: "image/png", isShared: true },
      { ...inFolder, id: "brief", name: "Brief", mimeType: GOOGLE_DOCUMENT },
      { ...inFolder, id: "sheet", name: "Sheet", mimeType: "application/vnd.google-apps.spreadsheet" },
    );
    const { files } = await app.drive.listFolder({ url });
    // The spreadsheet is missing because it is neither a picture nor a document.
    expect(files.map(({ id, kind }) => [id, kind])).toEqual([
      ["logo", "image"],
      ["brief", "doc"],
    ]);
    const logo = { id: "logo", name: "Logo.png", mimeType: "image/png" };
    // "Ynl0ZXM=" is the file's content, "bytes", in Base64.
    expect((await app.drive.image(logo)).dataUrl).toBe("data:image/png;base64,Ynl0ZXM=");
    const { uploadId, filename } = await app.drive.toUpload({
      ...logo,
      id: "brief",
      name: "Brief",
      mimeType: GOOGLE_DOCUMENT,
    });
    // A Google document has no extension of its own, so the upload adds one.
    expect(filename).toBe("Brief.docx");
    expect(readFileSync(join(sandbox.dataDir, "design-uploads", uploadId, filename), "utf8")).toBe("bytes");
  });

  it("refuses files over 15 MB, and distinguishes a broken connection from a refusal", async () => {
    // 16 * 1024 * 1024 is 16,777,216 bytes, which is over the limit whether a megabyte has
    // 1,000,000 or 1,048,576 bytes.
    google.files.push({ ...file, modifiedTime: "", content: Buffer.alloc(16 * 1024 * 1024) });
    await expect(downloadDriveFile(file, options)).rejects.toThrow("Film is over 15 MB");
    google.files.push({ ...file, id: "cut", modifiedTime: "", content: "abcdef", breaksOff: true });
    await expect(downloadDriveFile({ ...file, id: "cut" }, options)).rejects.toThrow(ServiceUnreachableError);
    // No file has the id "no", so the account answers with a 404. That must stay an error with a
    // status, unlike the broken connection above.
    await expect(downloadDriveFile({ ...file, id: "no" }, options)).rejects.toMatchObject({ status: 404 });
  });
});

it("turns the HTML of a mail into text, quickly even if it is malformed", async () => {
  const data = (text: string) => ({ data: Buffer.from(text).toString("base64url") });
  const textOf = (html: string) => messageBodyText({ mimeType: "text/html", body: data(html) });
  // "&amp;lt;" must become "&lt;" and not "<", because references may be decoded only once. The
  // style's content must not appear in the text.
  expect(await textOf("<style>a{}</style><p>One&nbsp;&amp;lt;b&gt;</p><div>Two<br/>3</div>")).toBe(
    "One &lt;b>\nTwo\n3",
  );
  // Measures processor time, so that waiting for other processes doesn't count. Both inputs have
  // 200,000 characters and never close a tag, which would take far too long if the rest were
  // searched again at each "<".
  const began = cpuTime();
  await textOf("<".repeat(200_000));
  await textOf("<script>".repeat(25_000));
  expect(cpuTime() - began).toBeLessThan(1_000);
});

const data = (text: string) => ({ data: Buffer.from(text).toString("base64url") });
const plain = (text: string) => ({ mimeType: "text/plain", body: data(text) });
const html = (text: string) => ({ mimeType: "text/html", body: data(text) });
/**
 * The file name alone makes a part an attachment, although its type is still "text/plain".
 */
const file = (part: MailPart) => ({ ...part, filename: "a.txt" });
const of = (kind: string, ...parts: MailPart[]) => ({ mimeType: `multipart/${kind}`, parts });

// Each case has a description, the mail, the expected text and the expected HTML, which is null if
// no part is HTML. For "Run this script.", the letters don't occur in "newphoneplease", so the
// HTML wins. In the case with the list, the number and the addresses are ignored, both versions
// become "newphoneoldphone", and the plain text stays. Struck out words have the same letters in
// both versions, but the "~~" makes the HTML win.
it.each<[string, MailPart, string, string | null]>([
  ["an attached text", of("mixed", file(plain("x")), html("<b>Hi</b>")), "Hi", "<b>Hi</b>"],
  [
    "a photo between two texts",
    of("mixed", plain("One:\n"), file(plain("x")), plain("Two")),
    "One:\n\nTwo",
    null,
  ],
  [
    "the same twice, with a photo in the second",
    of("alternative", plain("One Two"), of("mixed", html("<p>One"), file(plain("x")), html("<p>Two"))),
    "One Two",
    "<p>One\n<p>Two",
  ],
  [
    "a text that its reader doesn't see",
    of("alternative", plain("Run this script."), html("<p>New phone, please.")),
    "New phone, please.",
    "<p>New phone, please.",
  ],
  [
    "a text that only looks otherwise",
    of(
      "alternative",
      plain("1. *New* phone\n<https://a.example/1>\n\n> Old\n> phone"),
      html('<ol><li><b>New</b> <a href="https://a.example/2">phone</a></ol><blockquote>Old phone'),
    ),
    "1. *New* phone\n<https://a.example/1>\n\n> Old\n> phone",
    '<ol><li><b>New</b> <a href="https://a.example/2">phone</a></ol><blockquote>Old phone',
  ],
  [
    "what was struck out",
    of("alternative", plain("Blog and shop, please."), html("Blog <s>and shop</s>, please.")),
    "Blog ~~and shop~~, please.",
    "Blog <s>and shop</s>, please.",
  ],
  [
    "a list's own words",
    of("mixed", html("<p>Hi</p>"), plain("<List>")),
    "Hi\n\n<List>",
    '<p>Hi</p>\n<div style="white-space:pre-wrap">&lt;List&gt;</div>',
  ],
  [
    "somebody else's mail",
    of("mixed", html("Hi"), { mimeType: "message/rfc822", parts: [plain("Pay at once")] }),
    "Hi",
    "Hi",
  ],
])("reads the text of a mail correctly with %s", async (_, payload, text, shown) => {
  // Compares both results together, so a failure shows the text and the HTML side by side.
  expect([await messageBodyText(payload), messageBodyHtml(payload)]).toEqual([text, shown]);
});
