/*
 * Checks that a stored value becomes a usable run, or null when its outer shape is wrong.
 */
import { expect, it } from "vitest";
import { runOf } from "./stored-run.js";

const row = { threadId: "t", subject: "Tax", from: "Ann", suggestedSlug: "shop" };

// Damage inside a list costs only the bad entries: a row without a thread id is dropped, and a
// numeric slug becomes null.
it.each([
  ["a whole run", { jobId: "j", rows: [row], started: ["c"] }, { jobId: "j", rows: [row], started: ["c"] }],
  [
    "damaged rows",
    { jobId: "j", rows: [null, { threadId: "t", suggestedSlug: 1 }, { subject: "x" }], started: [1] },
    { jobId: "j", rows: [{ threadId: "t", subject: "", from: "", suggestedSlug: null }], started: [] },
  ],
  ["no id", { rows: [], started: [] }, null],
  ["no list", { jobId: "j", rows: {}, started: [] }, null],
  ["something else", ["j"], null],
  ["nothing", undefined, null],
])("reads %s", (_, stored, run) => expect(runOf(stored)).toEqual(run));
