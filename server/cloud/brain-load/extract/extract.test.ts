/*
 * Tests the path from a source document to checked facts without a real agent. The local check
 * runs directly on one shared item and candidate, while `extractAndVerify` runs on a structured
 * call whose command returns canned replies. Two smaller tests cover the address search and the
 * cut of long profiles.
 */
import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../../test/bench/cpu-time.js";
import { createStructuredCall } from "../../../agents/agent/structured-call.js";
import { addressesIn, type BrainLoadItem } from "../item.js";
import type { Candidate } from "./candidates.js";
import { extractAndVerify } from "./extract-and-verify.js";
import { cutProfile } from "./profile.js";
import { verifyCandidate } from "./verify-candidate.js";

/**
 * The text mixes curly quotation marks, emphasis, a line break and a table row with an empty cell,
 * so that a plain quote matches only after `normalise`.
 */
const item: BrainLoadItem = {
  key: "drive:1",
  version: "1",
  kind: "drive",
  title: "Notes",
  url: "",
  date: "2026-02-03",
  modifiedAt: 0,
  participants: ["bo@acme.test"],
  bulk: false,
  text: "Ana’s notes: the **new shop** opens\n  in “May”, says C++ (Lee).\nAnatomy. One two three fours. Straightforward bookkeeping matters.\nGift cards | printed in gold |  | x |",
  truncated: false,
};
/**
 * Passes the local check as it stands. Each row below overrides one field, so an expected reason
 * can only come from that field.
 */
const candidate: Candidate = {
  kind: "fact",
  title: "Opening",
  statement: "The shop opens in May.",
  date: item.date,
  speakers: [],
  evidence: 'the new shop opens in "May"',
  confidence: 1,
};

describe("verifyCandidate", () => {
  // The two length limits are tested apart. "One two three fours." has exactly 20 characters and
  // four words; without its first letter it still occurs in the text but has only 19.
  // "Straightforward bookkeeping matters" is long enough but has three words. "anat" occurs only
  // inside "Anatomy", so it is no whole word.
  it.each<[string, Partial<Candidate>, string | null]>([
    ["other quotation marks, emphasis and line breaks", {}, null],
    ["the row of a table", { evidence: "Gift cards printed in gold x" }, null],
    ["a quote that is not there", { evidence: "the new shop opens in June" }, "evidence-not-found"],
    ["20 characters", { evidence: "One two three fours." }, null],
    ["19 characters", { evidence: "ne two three fours." }, "evidence-not-found"],
    ["three words", { evidence: "Straightforward bookkeeping matters" }, "evidence-not-found"],
    ["a name with an ending", { owner: "ana" }, null],
    ["a name inside a word", { owner: "anat" }, "owner-not-found"],
    ["a name with signs", { owner: "C++ (Lee)" }, null],
    ["a speaker who took part", { speakers: [{ name: "", email: " BO@acme.test" }] }, null],
    ["a stranger's address", { speakers: [{ name: "Ana", email: "x@y.test" }] }, "speaker-not-participant"],
    ["a speaker without a name", { speakers: [{ name: "" }] }, "speaker-not-participant"],
    ["another day", { date: "2026-02-04" }, "date-mismatch"],
  ])("checks %s", (_, more, reason) => {
    expect(verifyCandidate({ ...candidate, ...more }, item)).toBe(reason);
  });
});

it("gives a reason for each refused fact, and hides the text of those that aren't about the client", async () => {
  // Three replies for two requests: the first breaks the schema because its decision has no
  // status, so the structured call asks again. The second answers that retry, and the third holds
  // the verdicts. The evidence is the whole text, so the local check passes and the verdicts alone
  // decide.
  const replies = [
    { candidates: [{ ...candidate, kind: "decision" }] },
    {
      candidates: ["Kept", "Gossip", "Guess"].map((title) => ({ ...candidate, title, evidence: item.text })),
    },
    {
      results: [
        { index: 0, supported: true, aboutClient: true, speakerCorrect: true, reason: "" },
        { index: 1, supported: true, aboutClient: false, speakerCorrect: true, reason: "" },
        { index: 2, supported: false, aboutClient: true, speakerCorrect: true, reason: "" },
      ],
    },
  ];
  const prompts: string[] = [];
  const call = createStructuredCall(async (_command, _args, prompt) => {
    prompts.push(prompt);
    return JSON.stringify({ structured_output: replies.shift() });
  });
  const setup = { agent: { agentId: "claude", model: null }, clientName: "Acme" } as const;
  const found = await extractAndVerify(item, "", setup, call);
  // The second prompt is the retry, which has to tell the agent what was wrong with its first
  // reply.
  expect(prompts[1]).toContain("Fix them:\n✖ a decision needs a status");
  expect(found).toMatchObject({
    entries: [{ title: "Kept", sources: [{ key: "drive:1" }] }],
    dropped: { "not-about-client": 1, "verifier-unsupported": 1 },
    outcomes: [{ outcome: "dropped:not-about-client" }, { outcome: "dropped:verifier-unsupported" }],
  });
  // The index counts refusals, not candidates: "Gossip" was candidate 1 and becomes refusal 0. Its
  // title stays undefined because its verdict says that it isn't about the client.
  expect(found.refused.map(({ index, title }) => [index, title])).toEqual([
    [0, undefined],
    [1, "Guess"],
  ]);
});

it("refuses an agent that would read outside texts with all its tools", async () => {
  const call = createStructuredCall(async () => "{}");
  const agent = { agentId: "cursor", model: null } as const;
  const setup = { agent, clientName: "Acme" };
  // The message is matched so that an error about the reply "{}" can't pass for the refusal.
  await expect(extractAndVerify(item, "", setup, call)).rejects.toThrow("Cursor cannot run unattended here");
});

it("finds mail addresses, even in a text made to slow down the search", () => {
  // The two spellings of one address differ only in case and give one lower-case result. "a@b" has
  // no dot in its domain and isn't counted.
  expect(addressesIn("Bo <Bo.O'x@mail.Acme.test>, bo.o'x@mail.acme.test; a@b")).toEqual([
    "bo.o'x@mail.acme.test",
  ]);
  // A long run of letters without an @ is costly for a pattern that starts again at each letter.
  // The limit is on CPU time.
  const began = cpuTime();
  expect(addressesIn("a".repeat(150_000))).toEqual([]);
  expect(cpuTime() - began).toBeLessThan(500);
});

it("cuts a profile after 400 words", () => {
  expect(cutProfile(" a b ")).toBe("a b");
  expect(cutProfile("w ".repeat(500)).split(" ")).toHaveLength(400);
});
