/*
 * Tests which releases are accepted as genuine and how versions are compared. A key pair made for
 * this run plays the feed's key, so the signatures go through real Ed25519 verification.
 */
import { generateKeyPairSync, sign } from "node:crypto";
import { describe, expect, it } from "vitest";
import { assertGenuine, isAbove, type Release, signedText } from "./feed.js";

const keys = generateKeyPairSync("ed25519");
const feed = {
  url: "http://127.0.0.1/",
  publicKey: keys.publicKey.export({ format: "der", type: "spki" }).toString("base64"),
};
const { platform, arch } = process;

function signed(change: Partial<Release> = {}, key = keys.privateKey): Release {
  const release = {
    version: "2.0.0",
    platform,
    arch,
    file: "a.tar.gz",
    sha256: "00",
    signature: "",
    ...change,
  };
  // Signs after the change is applied, so a changed release still passes the signature check and
  // reaches the later ones for machine and name. Overriding a field of the result instead keeps
  // the old signature, which no longer fits.
  return { ...release, signature: sign(null, Buffer.from(signedText(release)), key).toString("base64") };
}

describe("assertGenuine", () => {
  it("accepts a release with a valid signature", () => {
    expect(() => assertGenuine(signed(), feed)).not.toThrow();
  });

  it.each<[string, Release, RegExp]>([
    ["an old archive under a new version", { ...signed(), version: "3.0.0" }, /signature/],
    ["another archive", { ...signed(), sha256: "11" }, /signature/],
    ["a foreign key", signed({}, generateKeyPairSync("ed25519").privateKey), /signature/],
    ["a build for another system", signed({ platform: "aix" }), /is for aix/],
    ["a file outside the feed", signed({ file: "../a" }), /no usable name/],
    ["a version that leads elsewhere", signed({ version: "1/../2" }), /no usable name/],
  ])("refuses %s", (_, release, reason) => {
    expect(() => assertGenuine(release, feed)).toThrow(reason);
  });
});

// Parts are compared as numbers: 1.10.0 is above 1.9.9 because 10 - 9 is positive. A first version
// that isn't three plain numbers, such as 2.0.0-beta, is never above another.
it.each([
  ["1.10.0", "1.9.9", true],
  ["1.0.0", "1.0.0", false],
  ["0.9.9", "1.0.0", false],
  ["2.0.0-beta", "1.0.0", false],
  ["newest", "1.0.0", false],
])("checks whether %s is above %s", (version, than, answer) => {
  expect(isAbove(version, than)).toBe(answer);
});
