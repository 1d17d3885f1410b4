/*
 * Tests the way of an attachment from Gmail's response to a file on disk. Most download tests put
 * mails into a test Google account, run `downloadAttachments` in a sandbox and then look at the
 * folder and the reported errors. The tests at the end call the file naming and the response
 * reader directly.
 */
import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { beforeEach, describe, expect, it } from "vitest";
import {
  type GoogleAccount,
  openGoogleAccount,
  openSandbox,
  type Sandbox,
} from "../../../test/bench/index.js";
import { getEmailAttachmentsDir } from "../../store/paths.js";
import { attachmentFileName } from "./attachment-files.js";
import { downloadAttachments } from "./download-attachments.js";
import { AttachmentReader, readGmailAttachment } from "./gmail-attachments.js";
import { getGmailThread } from "./gmail-messages.js";
import { attachmentParts } from "./mail-text.js";

let google: GoogleAccount;
let sandbox: Sandbox;
beforeEach(async () => {
  google = await openGoogleAccount();
  // The order matters: the sandbox needs the account's environment, and the account can only be
  // connected once the sandbox has a data folder.
  sandbox = openSandbox({ apply: true, env: google.env });
  google.connect(sandbox.dataDir);
});

describe("downloadAttachments", () => {
  const mail = { id: "m", threadId: "t", at: 0, headers: {}, body: "" };
  const file = (filename: string, content: Uint8Array) => ({ filename, mimeType: "image/png", content });
  // No mail has a "gone.pdf", so it is reported as missing after the errors of the real files.
  // That is why the tests below look at `errors[0]`.
  const download = () =>
    downloadAttachments({
      slug: "shop",
      threadId: "t",
      expected: [{ filename: "gone.pdf" }],
    });
  const folder = () => getEmailAttachmentsDir("shop", "t");

  it("saves every byte, numbers files of the same name, and replaces them at the next download", async () => {
    // This is one byte more than a multiple of three, so the Base64 text ends in an incomplete
    // group, which the reader must decode as well.
    const large = randomBytes(3_000_001);
    google.mails.push({
      ...mail,
      files: [file("a.png", large), file("a.png", Buffer.from("b")), file("../x", Buffer.from("c"))],
    });
    // The second run starts with no taken names, so it has to arrive at the same three names and
    // not at "a-3.png".
    for (const _ of ["first", "again"]) {
      expect(await download()).toMatchObject({
        loginRequired: false,
        errors: ["gone.pdf: no bytes returned"],
      });
      // "../x" first becomes ".._x", because the slash is replaced, and then "__x", because the
      // leading dots are replaced by one "_".
      expect(readdirSync(folder()).sort()).toEqual(["__x", "a-2.png", "a.png"]);
    }
    expect(readFileSync(`${folder()}/a.png`).equals(large)).toBe(true);
  });

  it("leaves no partial file behind", async () => {
    google.mails.push({ ...mail, files: [file("a.png", Buffer.from("abc"))] });
    // The data itself is valid Base64, so bytes may already be in the temporary file when the
    // response breaks off.
    google.replace("GET /gmail/v1/users/me/messages/*/attachments/*", {
      text: '{"data": "YWJjYWJjYWJj"}',
      breaksOff: true,
    });
    expect((await download()).errors[0]).toBe("a.png: Google could not be reached.");
    expect(readdirSync(folder())).toEqual([]);
  });

  it("reports a full disk as what it is", async () => {
    google.mails.push({ ...mail, files: [file("a.png", Buffer.from("abc"))] });
    const [part] = attachmentParts((await getGmailThread("t")).messages[0]?.payload);
    // An error of the callback that saves the bytes must keep its own message and not turn into a
    // connection error.
    const save = () => Promise.reject(new Error("no space left on device"));
    await expect(readGmailAttachment("m", part?.body?.attachmentId ?? "", save)).rejects.toThrow("no space");
  });

  it("doesn't save a network's sign-in page as a file", async () => {
    google.mails.push({ ...mail, files: [file("a.png", Buffer.from("abc"))] });
    // This page has no "data" field and doesn't end in "}", so the reader's `end` returns null.
    google.replace("GET /gmail/v1/users/me/messages/*/attachments/*", { text: "<html>Sign in</html>" });
    expect((await download()).errors[0]).toBe("a.png: Gmail's answer could not be read.");
    expect(readdirSync(folder())).toEqual([]);
  });
});

it.each([
  ["../a.txt", "__a.txt"],
  ["..", "_"],
  [" a.txt ", "a.txt"],
  ["", "attachment-5.bin"],
])("turns the attachment name %j into %j", (given, name) => {
  expect(attachmentFileName(given, 5)).toBe(name);
});

// The first stem has only 150 characters but 450 bytes in UTF-8, so the byte limit shortens it.
// The second exceeds the character limit and keeps 196 letters before ".pdf".
it.each(["語".repeat(150), "a".repeat(300)])("shortens a long name and keeps its extension", (stem) => {
  const name = attachmentFileName(`${stem}.pdf`);
  expect(Buffer.byteLength(name)).toBeLessThan(250);
  expect(name).toMatch(/[語a]\.pdf$/);
});

it("finds the bytes wherever the response is split", () => {
  const bytes = Buffer.from("Any bytes: \u0000\u00ff");
  const answer = Buffer.from(`{ "attachmentId": "x", "size": 3, "data" : "${bytes.toString("base64")}"}`);
  // Tries each piece size from one byte up, so splits also fall inside the "data" key and inside a
  // group of four Base64 characters.
  for (let size = 1; size < answer.length; size += 1) {
    const reader = new AttachmentReader();
    const pieces: Buffer[] = [];
    for (let start = 0; start < answer.length; start += size) {
      pieces.push(reader.read(answer.subarray(start, start + size)));
    }
    // If `end` returns null, the added text makes the comparison fail.
    expect(Buffer.concat([...pieces, reader.end() ?? Buffer.from("unfinished")])).toEqual(bytes);
  }
});
