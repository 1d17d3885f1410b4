/*
 * Covers the whole path of a review password: hashing it, checking it against a stored hash, and
 * putting the hash in the request for the team cloud.
 */
import { pbkdf2Sync } from "node:crypto";
import { expect, it } from "vitest";
import { reviewDesignBody } from "./review-design.js";
import { hashPassword, verifyPassword } from "./review-password.js";

it("stores a hash that only the right password matches", async () => {
  const [first, second] = [await hashPassword("sesame"), await hashPassword("sesame")];
  // 16 salt bytes become 24 base64 characters and 32 key bytes become 44, padding included.
  expect(first).toMatch(/^pbkdf2\$100000\$[\w+/=]{24}\$[\w+/=]{44}$/);
  expect(first).not.toBe(second);
  expect(await verifyPassword("sesame", second)).toBe(true);
  expect(await verifyPassword("Sesame", second)).toBe(false);
  // This hash uses 5,000 iterations instead of the current 100,000, so it matches only if the
  // count is read from the stored string.
  const key = pbkdf2Sync("old", "salt", 5_000, 32, "sha256").toString("base64");
  const stored = (count: string, kept = key) => `pbkdf2$${count}$${btoa("salt")}$${kept}`;
  expect(await verifyPassword("old", stored("5000"))).toBe(true);
  // "AAAA" decodes to three bytes, and timingSafeEqual throws on unequal lengths.
  for (const wrong of [stored("0"), stored("1.5"), stored("abc"), stored("5000", "AAAA"), "sha256$1$a$b", ""])
    expect(await verifyPassword("old", wrong)).toBe(false);
});

it.each([
  [undefined, {}],
  ["", { reviewPasswordHash: null }],
  ["sesame", { reviewPasswordHash: expect.stringMatching(/^pbkdf2/) }],
])("sends the team cloud the password %j", async (reviewPassword, more) => {
  const design = {
    projectSlug: "shop",
    cardId: "c1",
    ...(reviewPassword !== undefined && { reviewPassword }),
  };
  expect(await reviewDesignBody(design)).toEqual({ projectSlug: "shop", cardId: "c1", ...more });
});
