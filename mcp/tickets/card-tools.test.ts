/*
 * Checks the answers of the Marrowby card tools together with what they hand to the store. A fake
 * store records its arguments, so a table can state both for each call, and a refused call must
 * leave nothing recorded. The last test covers a store that turns a draft down.
 */
import { expect, it } from "vitest";
import { callMarrowbyCardTool } from "./card-tools.js";

/**
 * Stands for a store that has no session to keep the draft in.
 */
const refuse = async () => false;

/** Returns the tool's answer, and what it stored. */
async function call(name: string, args: Record<string, unknown>) {
  // Stays undefined until a store method runs, which is how the rows show that bad input was never
  // stored.
  let written: unknown;
  const keep = async (...values: unknown[]) => {
    written = values;
    return true;
  };
  const store = {
    setTicket: async (...ticket: string[]) => void (await keep(...ticket)),
    setDraft: keep,
    setCommentDraft: keep,
  };
  // Turns a rejection into its message, so errors and normal answers share one column.
  const said = await callMarrowbyCardTool(store, name, args).catch((error: Error) => error.message);
  return { said, written };
}

// The accepted rows also show the clean-up: " ab-foo-7 " is trimmed and put in capitals, and
// several blank lines in a comment shrink to one. "A-1" passes as a key, so its row fails on the
// missing title.
it.each<[string, Record<string, unknown>, string, unknown]>([
  [
    "set_marrowby_ticket",
    { issue_key: " ab-foo-7 ", title: " Shop " },
    "This card now logs time to AB-FOO-7.",
    ["AB-FOO-7", "Shop"],
  ],
  [
    "set_marrowby_ticket",
    { issue_key: "ab-foo-07", title: "Shop" },
    '"AB-FOO-07" is not a Marrowby ticket key such as XX-FOO-123.',
    undefined,
  ],
  ["set_marrowby_ticket", { issue_key: "A-1" }, "The title must be 1 to 255 characters.", undefined],
  [
    "set_time_log_draft",
    { description: "a\nb\nc\nd\ne\nf\ng", tag_ids: [1] },
    "The description can have at most 6 lines: a summary line and up to 5 bullet lines.",
    undefined,
  ],
  [
    "set_time_log_draft",
    { description: "a\r\nb", tag_ids: [1] },
    'Every line after the first must start with "- ".',
    undefined,
  ],
  [
    "set_time_log_draft",
    { description: "a", tag_ids: [1, "2"] },
    "tag_ids must be a non-empty list of tag ids from list_tags.",
    undefined,
  ],
  [
    "set_ticket_comment_draft",
    { comment: ` a\r\n\n \t\n\n\nb ` },
    "Comment draft saved. Nothing is posted until the person has reviewed it in the Log Time dialog.",
    ["a\n\nb"],
  ],
  [
    "set_ticket_comment_draft",
    { comment: "x".repeat(4_001) },
    "The comment must be 1 to 4000 characters.",
    undefined,
  ],
  ["drop_tables", {}, "Unknown tool: drop_tables", undefined],
])("%s with %j", async (name, args, said, written) => {
  expect(await call(name, args)).toEqual({ said, written });
});

it("reports that there is no session to keep a draft", async () => {
  // `setTicket` is there only to complete the store; this call needs `setDraft`.
  const store = { setTicket: async () => {}, setDraft: refuse, setCommentDraft: refuse };
  const draft = callMarrowbyCardTool(store, "set_time_log_draft", { description: "a", tag_ids: [1] });
  await expect(draft).rejects.toThrow("This card has no running session, so the draft was not stored.");
});
