/*
 * Tests the picture rules, the lookup of embedded pictures, the message stack, the preview and the
 * sender's name. The stack is rendered to a string, where effects don't run and nothing can be
 * clicked, so only its first state is checked: which cards appear, in which order, and which is
 * open.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { cidResolver, inlineImageUrl } from "./inline-images.js";
import { MessageStack, preview } from "./message-stack.js";
import {
  hasRemoteAddress,
  hasRemoteCssAddress,
  isTrackingPixel,
  withEmbeddedAddresses,
  withEmbeddedCssAddresses,
} from "./picture-rules.js";
import { senderName } from "./thread-reader.js";

describe("a tracking pixel", () => {
  // Missing attributes are null, as `getAttribute` returns them, so a case lists only what it is
  // about.
  const size = { width: null, height: null, style: null };
  it.each([
    [{ width: "1", height: "1" }, true],
    [{ height: " 01PX " }, true],
    [{ width: "10", height: "100%" }, false],
    [{ style: "border:0; Display : none" }, true],
    [{ style: "visibility:hidden" }, true],
    [{ style: "color:red;width: 0px" }, true],
    [{ style: "max-width:1px;width:10px" }, false],
    [{}, false],
  ])("with %j: %s", (attributes, isPixel) => {
    expect(isTrackingPixel({ ...size, ...attributes })).toBe(isPixel);
  });
});

// In the `data:` case, "//" follows a comma, just as an address in a list can. It counts as local
// only because `hasRemoteAddress` removes `data:` addresses before it searches.
it.each([
  ["https://a.example/x", true],
  ["//a.example/x", true],
  ["small.png 1x, HTTP://a.example/x 2x", true],
  ["data:image/png;base64,//8A", false],
  ["/api/email-inline-image?messageId=1", false],
  ["cid:a", false],
])("the address %j is remote: %s", (address, isRemote) => {
  expect(hasRemoteAddress(address)).toBe(isRemote);
  // The CSS pattern looks only at the start of what `url(` contains. The list that starts with
  // "small.png" is therefore remote as an attribute, but not here.
  expect(hasRemoteCssAddress(`background: URL( ' ${address}')`)).toBe(
    isRemote && !address.startsWith("small"),
  );
});

it("needs no more time for a hostile text than for others", () => {
  const startedAt = performance.now();
  for (const text of ["url(", "url(  '", "display ", "width:0", "cid:", ", ", "prefers-color-scheme "]) {
    // Combines two hard inputs: the fragment followed by spaces up to 100,000 characters, twice,
    // and then the fragment 20,000 times in a row. The first strains patterns that skip spaces,
    // the second those that can start a match in many places.
    const long = text.padEnd(100_000).repeat(2) + text.repeat(20_000);
    isTrackingPixel({ width: long, height: long, style: long });
    hasRemoteAddress(long);
    hasRemoteCssAddress(long);
    withEmbeddedCssAddresses(long, () => undefined);
    withEmbeddedAddresses(long, () => undefined);
  }
  // If the time grew with the square of these lengths, it would be minutes.
  expect(performance.now() - startedAt).toBeLessThan(10_000);
});

it("replaces the ids of a mail's pictures with their addresses", () => {
  const resolve = cidResolver("m1", [
    { cid: "a@x", attachmentId: "f 1", mimeType: "image/png", filename: "", size: 1 },
    { cid: "b", mimeType: "image/png", filename: "", size: 1 },
  ]);
  const url = "/api/email-inline-image?messageId=m1&attachmentId=f+1&mimeType=image%2Fpng";
  expect(inlineImageUrl("m1", { mimeType: "a/b" })).toBe(
    "/api/email-inline-image?messageId=m1&attachmentId=&mimeType=a%2Fb",
  );
  // `CID:a%40x` finds the picture `a@x` despite its capitals and encoding. `cid:b` stays as it is,
  // because its picture has no `attachmentId` and the resolver skips it.
  expect(withEmbeddedAddresses("CID:a%40x 1x, cid:b 2x", resolve)).toBe(`${url} 1x, cid:b 2x`);
  expect(withEmbeddedCssAddresses(`a: url( "cid:a@x" ); b: url(cid:none)`, resolve)).toBe(
    `a: url( "${url}" ); b: url(cid:none)`,
  );
});

it.each([
  [5, 5, null],
  [6, 1, "Read full thread (5 earlier messages)"],
])("for %i messages, shows %i", (count, shown, more) => {
  // "Text 0" is the oldest message. There is no `receivedAt`, so the dates are empty and the
  // result doesn't depend on the clock.
  const messages = Array.from({ length: count }, (_, n) => ({
    ...{ messageId: `m${n}`, from: "Ann", answerTo: "", to: "", subject: "", labels: [], headers: {} },
    ...{ body: `Text ${n}`, html: null, inlineImages: [], attachments: [] },
  }));
  const images = { areAllowed: false, onAllow: () => {} };
  const html = renderToStaticMarkup(<MessageStack threadId="t" messages={messages} images={images} />);
  expect(html.match(/aria-expanded="(true|false)"/g)).toHaveLength(shown);
  // Only the newest is open.
  expect(html.match(/aria-expanded="true"/g)).toHaveLength(1);
  // For six messages, "Text 0" isn't rendered and `indexOf` returns -1. `>>> 0` turns that into
  // 4,294,967,295, so the comparison still holds.
  expect(html.indexOf(`Text ${count - 1}`)).toBeLessThan(html.indexOf("Text 0") >>> 0);
  if (more) expect(html).toContain(more);
  else expect(html).not.toContain("Read full thread");
});

it("previews a message in one line", () => {
  // "Hello there " takes 12 of the 120 characters, which leaves 108 for the x's.
  expect(preview(`\n Hello \n\n there ${"x".repeat(500)}`)).toMatch(/^Hello there x{108}$/);
});

it.each([
  ['"Ann, Lee" <ann@x.example>', "Ann, Lee"],
  ["<ann@x.example>", "<ann@x.example>"],
  ["ann@x.example", "ann@x.example"],
])("shows the sender %j as %j", (from, name) => expect(senderName(from)).toBe(name));
