/*
 * Checks mail composition and address parsing by plain comparison of text. The compose helper
 * decodes the base64url result, so the assertions read the mail as headers, a blank line and a
 * body. The cases cover encoded names, values that contain line breaks, nested multiparts and the
 * reading of address lists.
 */
import { describe, expect, it } from "vitest";
import { parseAddressList } from "./address-list.js";
import { composeMimeMessage, type MessageToCompose } from "./mime-message.js";

/**
 * Fills the required fields with defaults, so a case states only what it tests. An empty "to"
 * leaves out the To header.
 */
const compose = (message: Partial<MessageToCompose>) =>
  Buffer.from(composeMimeMessage({ to: "", subject: "", body: "Hi", ...message }), "base64url").toString();
/**
 * Reads only the top headers: it cuts at the first blank line and keeps what precedes each colon.
 */
const namesOf = (text: string) =>
  (text.split("\r\n\r\n")[0] ?? "").split("\r\n").map((line) => line.split(":", 1)[0]);

describe("composeMimeMessage", () => {
  const word = (text: string) => `=?UTF-8?B?${Buffer.from(text).toString("base64")}?=`;

  it.each([
    [{ to: "Ann <ann@a.example>" }, "To: Ann <ann@a.example>"],
    [{ to: "Zoë Müller <z@a.example>" }, `To: ${word("Zoë Müller")} <z@a.example>`],
    [
      { to: '"Müller, Zoë" <z@a.example>, ann@a.example' },
      `To: ${word("Müller, Zoë")} <z@a.example>, ann@a.example`,
    ],
    [{ to: "Zoë without address" }, "To: Zoë without address"],
    [{ to: "a@a.example\r\nBcc: b@b.example" }, "To: a@a.example"],
    [{ subject: "Grüße" }, `Subject: ${word("Grüße")}`],
    [{ subject: "One\nBcc: b@b.example" }, "Subject: One"],
  ])("writes %j as one header", (message, line) => {
    // The split lines must contain the exact header, which also proves that nothing was appended
    // to it.
    const text = compose(message);
    expect(text.split("\r\n")).toContain(line);
    expect(text).not.toContain("Bcc");
  });

  it("nests text, HTML and files, each with a boundary of its own", () => {
    const bytes = Buffer.from("%PDF");
    const text = compose({
      bodyHtml: "<p>Hi</p>",
      references: "<a@a>",
      attachments: [{ filename: 'A "b".pdf', contentType: "application/pdf", bytes }],
    });
    expect(namesOf(text)).toEqual(["Subject", "MIME-Version", "References", "Content-Type"]);
    const boundaries = [...text.matchAll(/boundary="(.+?)"/g)].map(([, boundary]) => boundary);
    // One boundary belongs to the outer multipart with the files, the other to the inner pair of
    // text and HTML.
    expect(new Set(boundaries).size).toBe(2);
    expect(text).toContain('Content-Disposition: attachment; filename="A b.pdf"');
    expect(text).toContain(bytes.toString("base64"));
  });
});

it("parses the people in a header", () => {
  // The comma inside the quotes doesn't split the entry, the address comes back in lower case, and
  // the two entries without a full address are dropped.
  expect(parseAddressList('"Lee, Ann" <Ann@A.example>, bob@b.example, nobody, <x@>')).toEqual([
    { name: "Lee, Ann", email: "ann@a.example" },
    { name: "", email: "bob@b.example" },
  ]);
});
