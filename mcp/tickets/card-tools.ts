/*
 * Gives a card's agent three tools that name the card's ticket and draft its time entry and
 * comment, and runs the calls to them. `callMarrowbyCardTool` picks a handler by tool name. The
 * handler turns the untyped arguments into checked values, passes them to the store and returns a
 * sentence for the agent. Input that breaks a rule throws before the store is called, so nothing
 * of it is stored.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";
import { MAX_TICKET_COMMENT_CHARACTERS, parseTicketKey } from "../../common/tickets.js";

/** Where the tools store what the agent sends. The last two functions return false if the card has no session. */
export interface MarrowbyCardStore {
  setTicket(key: string, title: string): Promise<void>;
  setDraft(description: string, tagIds: number[]): Promise<boolean>;
  setCommentDraft(text: string): Promise<boolean>;
}

/**
 * These schemas only tell the agent what to send: `createToolServer` passes arguments on without
 * comparing them with the schemas, so the handlers check everything again. The limits for the
 * description (2000 characters, 6 lines, 120 in the first line) stand here as text and in
 * `descriptionFault` as numbers, so change both together.
 */
export const MARROWBY_CARD_TOOLS: readonly Tool[] = [
  {
    name: "set_marrowby_ticket",
    description:
      "Record the Marrowby ticket this card's time is logged to, after the person has agreed it is the right one. " +
      "The Log Time dialog uses it.",
    inputSchema: {
      type: "object",
      properties: {
        issue_key: { type: "string", description: "Ticket key, e.g. XX-FOO-123" },
        title: { type: "string", description: "Ticket summary" },
      },
      required: ["issue_key", "title"],
    },
  },
  {
    name: "set_time_log_draft",
    description:
      "Propose the description and tags for this card's time entry. The person reviews them in the Log Time dialog; " +
      "nothing is logged now. First line: the outcome in at most 120 characters. Then up to five lines starting with " +
      '"- ". No AI attribution.',
    inputSchema: {
      type: "object",
      properties: {
        description: { type: "string", description: "At most 2000 characters, at most 6 lines" },
        tag_ids: {
          type: "array",
          items: { type: "integer" },
          description: "Global tag ids from the marrowby list_tags tool",
        },
      },
      required: ["description", "tag_ids"],
    },
  },
  {
    name: "set_ticket_comment_draft",
    description:
      "Propose the completion comment for this card's Marrowby ticket: what changed, how it was checked, and what is " +
      "left, in plain sentences for a project manager or a client. No card ids, branch names, commit hashes or AI " +
      "attribution. The person reviews it in the Log Time dialog; nothing is posted now.",
    inputSchema: {
      type: "object",
      properties: {
        comment: {
          type: "string",
          description: `Plain text, at most ${MAX_TICKET_COMMENT_CHARACTERS} characters`,
        },
      },
      required: ["comment"],
    },
  },
];

/** Returns the answer for the agent. If the input is invalid, throws an error whose message is meant for the agent. */
export async function callMarrowbyCardTool(
  store: MarrowbyCardStore,
  name: string,
  args: Record<string, unknown>,
): Promise<string> {
  switch (name) {
    case "set_marrowby_ticket":
      return setTicket(store, args);
    case "set_time_log_draft":
      return setDraft(store, args);
    case "set_ticket_comment_draft":
      return setCommentDraft(store, args);
    default:
      // `createToolServer` turns this error, like those of the handlers, into an error result that
      // the agent can read.
      throw new Error(`Unknown tool: ${name}`);
  }
}

/**
 * Null and undefined become an empty string, which the handlers reject like a missing value. Other
 * values are converted, so the number 42 becomes "42".
 */
const textOf = (value: unknown) => String(value ?? "").trim();

async function setTicket(store: MarrowbyCardStore, { issue_key, title }: Record<string, unknown>) {
  const key = parseTicketKey(textOf(issue_key));
  if (!key) {
    throw new Error(`"${textOf(issue_key).toUpperCase()}" is not a Marrowby ticket key such as XX-FOO-123.`);
  }
  const summary = textOf(title);
  // The length is taken after trimming, so a title of spaces counts as empty.
  if (!summary || summary.length > 255) throw new Error("The title must be 1 to 255 characters.");
  await store.setTicket(key, summary);
  return `This card now logs time to ${key}.`;
}

async function setDraft(store: MarrowbyCardStore, args: Record<string, unknown>) {
  const description = textOf(args.description);
  // Checked on the trimmed text, which is also the text that is stored.
  const fault = descriptionFault(description);
  if (fault) throw new Error(fault);
  const tagIds = Array.isArray(args.tag_ids) ? args.tag_ids.filter(isTagId) : [];
  // One bad id rejects the whole list instead of being dropped silently: `[3, "4"]` is filtered to
  // `[3]`, and 1 differs from 2. A value that isn't an array gives an empty list and fails the
  // first test. Duplicates pass.
  if (tagIds.length === 0 || tagIds.length !== Object(args.tag_ids).length) {
    throw new Error("tag_ids must be a non-empty list of tag ids from list_tags.");
  }
  // The store reports a missing session by returning false, not by throwing, so without this test
  // the agent would be told that the draft was saved.
  if (!(await store.setDraft(description, tagIds))) {
    throw new Error("This card has no running session, so the draft was not stored.");
  }
  return "Draft saved. The person reviews it in the Log Time dialog when the card is completed.";
}

function isTagId(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value > 0;
}

/**
 * Returns the message for the first rule that is broken, or null if the description is fine.
 * Expects trimmed text.
 */
function descriptionFault(description: string): string | null {
  if (!description || description.length > 2_000) return "The description must be 1 to 2000 characters.";
  // `\r\n` comes first in the pattern so that it counts as one break; otherwise it would add an
  // empty line, which the bullet rule rejects. "Done\n- a\n- b" gives "Done" and two further
  // lines.
  const [first = "", ...further] = description.split(/\r\n|\r|\n/);
  if (first.length > 120) return "The first line must be 120 characters or fewer.";
  if (further.length > 5) {
    return "The description can have at most 6 lines: a summary line and up to 5 bullet lines.";
  }
  // Blank lines fail here too, even between the summary and the bullets.
  if (further.some((line) => !line.startsWith("- "))) {
    return 'Every line after the first must start with "- ".';
  }
  return null;
}

async function setCommentDraft(store: MarrowbyCardStore, { comment }: Record<string, unknown>) {
  // Unlike `textOf`, this doesn't convert other types: they become an empty string and are
  // rejected. Line breaks are unified first, because the next pattern only knows `\n`.
  const text = typeof comment === "string" ? comment.replace(/\r\n?/g, "\n").trim() : "";
  // Shrinks two or more blank lines in a row to one, so "a\n\n\n\nb" becomes "a\n\nb". The limit
  // below applies to the shortened text.
  const tidy = text.replace(/\n(?:[ \t]*\n){2,}/g, "\n\n");
  if (!tidy || tidy.length > MAX_TICKET_COMMENT_CHARACTERS) {
    throw new Error(`The comment must be 1 to ${MAX_TICKET_COMMENT_CHARACTERS} characters.`);
  }
  if (!(await store.setCommentDraft(tidy))) {
    throw new Error("This card has no running session, so the comment draft was not stored.");
  }
  return "Comment draft saved. Nothing is posted until the person has reviewed it in the Log Time dialog.";
}
