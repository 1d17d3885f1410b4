/*
 * Checks the sentences that users get when a procedure fails. Each test builds a router with one
 * `save` procedure and sends it a real `Request` through tRPC's fetch adapter, so the error passes
 * through the kit's formatter and is compared as the JSON that a client would receive.
 */
import { appendFile } from "node:fs/promises";
import { fetchRequestHandler } from "@trpc/server/adapters/fetch";
import { expect, it } from "vitest";
import { z } from "zod";
import { createProcedureKit } from "./procedure-kit.js";

it.runIf(process.platform === "linux")("explains that the disk is full", async () => {
  const { router, procedure } = createProcedureKit();
  // On Linux, every write to this device fails with ENOSPC, so the disk needn't really be full.
  const save = procedure.mutation(() => appendFile("/dev/full", "text"));
  const response = await fetchRequestHandler({
    endpoint: "",
    req: new Request("http://localhost/save", {
      method: "POST",
      headers: { "content-type": "application/json" },
    }),
    router: router({ save }),
    createContext: () => ({}),
  });
  expect(await response.json()).toMatchObject({
    error: { message: "The disk is full. Free some space, then try again." },
  });
});

/**
 * The limits are small so that short values break them. Only `tone` brings its own message, which
 * has to win over a generated one.
 */
const brand = z.object({
  name: z.string().min(1).max(5),
  siteUrls: z.array(z.url()).max(2),
  tone: z.string().max(3, "Say it in three letters."),
  seats: z.number().int().max(9).optional(),
});
const fine = { name: "Acme", siteUrls: [], tone: "dry" };

// Each case spoils one field of `fine`. An undefined name disappears from the JSON, so it counts
// as missing, not empty. Entries are counted from 1: the bad address at index 1 is "entry 2".
it.each([
  [{ name: "" }, '"Name" is empty.'],
  [{ name: undefined }, '"Name" is missing.'],
  [{ name: "Acme & Sons" }, '"Name" has to have at most 5 characters.'],
  [
    { siteUrls: ["https://a.test", "b"] },
    '"Site urls" (entry 2) has to be a full web address, such as https://example.com.',
  ],
  [
    { siteUrls: ["https://a.test", "https://b.test", "https://c.test"] },
    '"Site urls" has to have at most 2 entries.',
  ],
  [{ seats: 10 }, '"Seats" has to be at most 9.'],
  [{ seats: 2.5 }, '"Seats" has to be a whole number.'],
  [{ tone: "warm" }, "Say it in three letters."],
])("says which field was rejected, and why: %j", async (changes, sentence) => {
  const { router, procedure } = createProcedureKit();
  const response = await fetchRequestHandler({
    endpoint: "",
    req: new Request("http://localhost/save", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ ...fine, ...changes }),
    }),
    router: router({ save: procedure.input(brand).mutation(() => "saved") }),
    createContext: () => ({}),
  });
  expect(await response.json()).toMatchObject({ error: { message: sentence } });
});
