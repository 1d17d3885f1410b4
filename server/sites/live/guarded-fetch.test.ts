/*
 * Tests the guarded network functions against sites that the test bench serves: reuse of
 * connections, unpacking of bodies, refusal of private addresses, and reading of certificates. The
 * tests share `sites` and `undo`, which withSites sets before it runs a task. Pages must therefore
 * be set inside the task, while the counters can also be read after it. The hook after each test
 * calls `undo`.
 */
import { brotliCompressSync, gzipSync } from "node:zlib";
import { afterEach, describe, expect, it } from "vitest";
import { type LiveSites, type LiveSitesOptions, openLiveSites } from "../../../test/bench/index.js";
import { describeFetch, type LiveNet, withLiveNet } from "./guarded-fetch.js";
import { MAX_BODY_BYTES } from "./read-text.js";

const HOME = "http://shop.example/";

let sites: LiveSites;
/**
 * Does nothing at first, so that the hook also works if a test fails before the sites are open.
 */
let undo = () => {};
afterEach(() => undo());

/** Runs a task in a network that has only these sites. */
async function withSites<T>(
  task: (net: LiveNet) => Promise<T>,
  options: Partial<LiveSitesOptions> = {},
): Promise<T> {
  // The given options come last, so a test can replace the names too.
  sites = await openLiveSites({ names: ["shop.example"], ...options });
  undo = await sites.lead();
  return withLiveNet(AbortSignal.timeout(60_000), task);
}

describe("a page of a live site", () => {
  it("is fetched over an existing connection, and redirects aren't followed", async () => {
    await withSites(async (net) => {
      sites.pages = { [HOME]: "Home", [`${HOME}old`]: { to: "/new" }, [`${HOME}gone`]: 410 };
      expect(await net.fetch(HOME, { body: true })).toMatchObject({
        status: 200,
        body: "Home",
        location: null,
      });
      expect(await net.fetch(`${HOME}old`)).toMatchObject({ status: 301, location: `${HOME}new`, body: "" });
      expect(await net.fetch(`${HOME}gone`)).toMatchObject({ status: 410 });
      // Node writes header text as Latin-1, so this conversion puts the raw UTF-8 bytes of the
      // path on the wire. If guardedFetch didn't reverse it, the address would contain
      // %C3%83%C2%A4 in place of %C3%A4.
      sites.pages[`${HOME}cheese`] = (_, response) => {
        response.writeHead(301, { location: Buffer.from("/käse").toString("latin1") }).end();
      };
      expect(await net.fetch(`${HOME}cheese`)).toMatchObject({ location: `${HOME}k%C3%A4se` });
      // With the four requests above, this makes 24. They fit into fewer than five connections
      // only if connections are used again, which requires that unwanted bodies are read to their
      // end.
      for (let page = 0; page < 20; page += 1) await net.fetch(`${HOME}${page}`);
    });
    expect(sites.connections).toBeLessThan(5);
  });

  const text = "<p>noindex</p>".repeat(9);
  it.each([
    ["compressed although nobody asked", "gzip", gzipSync(text), text],
    ["compressed in another way", "br", brotliCompressSync(text), text],
    ["a compressed file", undefined, gzipSync(text), text],
    ["a compressed file that was compressed again", "gzip", gzipSync(gzipSync(text)), text],
    [
      "much, of which the beginning is enough",
      undefined,
      Buffer.alloc(6 * 1024 * 1024, "a"),
      "a".repeat(MAX_BODY_BYTES),
    ],
    [
      "more than fits, compressed",
      "gzip",
      gzipSync(Buffer.alloc(90 * 1024 * 1024, "a")),
      "a".repeat(MAX_BODY_BYTES),
    ],
    ["compressed and incomplete", "gzip", gzipSync(text).subarray(0, 30), null],
    ["compressed in an unknown way", "zstd", Buffer.from("?"), null],
  ])("can be %s", async (_, packing, bytes, expected) => {
    // Rows without a packing send no content-encoding header, so readText has to recognize gzip by
    // its first two bytes. For the two large bodies, it must stop at MAX_BODY_BYTES of unpacked
    // text, although 6 and 90 MiB are on offer.
    const answer = await withSites((net) => {
      sites.pages[HOME] = (_request, response) => {
        response.writeHead(200, packing ? { "content-encoding": packing } : {}).end(bytes);
      };
      return net.fetch(HOME, { body: true });
    });
    // Null stands for a body that can't be unpacked. It must end as status 0 with an error,
    // because a 200 with an empty body would look like an empty page. The texts are compared
    // outside `expect`, so a failure doesn't print megabytes.
    if (expected === null) expect(answer).toMatchObject({ status: 0, body: "", error: expect.any(String) });
    else expect(answer.body === expected).toBe(true);
  });
});

describe("an address of this machine or its network", () => {
  it.each([
    ["http://127.0.0.1/", "127.0.0.1"],
    ["http://2130706433/", "127.0.0.1"],
    ["http://[::1]/", "::1"],
    ["http://[::ffff:127.0.0.1]/", "::ffff:7f00:1"],
    ["https://inside.example/", "127.0.0.1"],
  ])("gets no request for %s", async (url, address) => {
    // The same address can be written in several ways: 2130706433 is 127 × 2^24 + 1, which the URL
    // parser turns into 127.0.0.1. The last row uses a name, so only the lookup can reveal where
    // it leads.
    const answer = await withSites((net) => net.fetch(url), { traps: { "inside.example": "at once" } });
    expect(answer).toMatchObject({ status: 0, refused: true });
    expect(describeFetch(answer)).toContain(`resolves to ${address}, a private or local address`);
    expect(sites.trapped).toBe(0);
  });

  it("isn't asked for its certificate, even if it is given as an IP address", async () => {
    // Unlike `fetch`, `certificate` rejects when it refuses a host, so the errors are turned into
    // text here.
    const answers = await withSites(async (net) => [
      await net.certificate("127.0.0.1").catch(String),
      await net.certificate("::1").catch(String),
    ]);
    for (const answer of answers) expect(answer).toContain("a private or local address");
    expect(sites.trapped).toBe(0);
  });

  it("gets no request if a name leads there only at its second lookup", async () => {
    const answers = await withSites(
      async (net) => {
        // Closing the connection forces the second fetch to open a new one and look the name up
        // again. Over a kept connection it would return 200 without a lookup.
        sites.pages["http://turning.example/"] = (_, response) => {
          response.writeHead(200, { connection: "close" }).end();
        };
        const url = "http://turning.example/";
        // The calls must run in this order, one at a time, because only the first lookup gives an
        // address that is allowed.
        return [
          await net.fetch(url),
          await net.fetch(url),
          await net.certificate("turning.example").catch(String),
        ];
      },
      { traps: { "turning.example": "later" } },
    );
    expect(answers).toMatchObject([
      { status: 200 },
      { refused: true },
      expect.stringContaining("private or local"),
    ]);
    expect(sites.trapped).toBe(0);
    // Without the protection, the same request does reach the private address.
    await fetch("http://turning.example/").catch(() => undefined);
    expect(sites.trapped).toBe(1);
  });
});

it("reads a certificate even if it is invalid", async () => {
  // A date in the past makes the certificate invalid. The call must still resolve, with the reason
  // in `error`, so that a check can report the expiry date.
  const validTo = new Date("2021-03-04T05:06:07Z");
  const certificate = await withSites((net) => net.certificate("shop.example"), { validTo });
  expect(certificate).toMatchObject({
    validTo: validTo.getTime(),
    authorized: false,
    error: expect.any(String),
  });
});
