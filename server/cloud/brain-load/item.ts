import type { BrainLoadKind } from "../../../common/records/brain-load.js";
import type { DriveFileMeta } from "../../agents/google-services.js";
import { lengthOfWords } from "../../lib/documents/page-text.js";

/** A mail, document or meeting note that may hold facts for a client's brain. */
export interface BrainLoadItem {
  /** "drive:<file id>", "gmail:<Message-ID>" or "gmail:id:<message id>". */
  key: string;
  /** Changes with the source's content. For a document, this is its modification time until its text has been read. */
  version: string;
  kind: BrainLoadKind;
  title: string;
  url: string;
  /** "YYYY-MM-DD". */
  date: string;
  modifiedAt: number;
  /** Mail addresses in lower case. */
  participants: string[];
  /** Whether the item is a mass mail, an automatic reply or an invitation without text. */
  bulk: boolean;
  text: string;
  /** Whether the text was too long and has been shortened. */
  truncated: boolean;
  /** Whether the item is a document in a format that we can't read. */
  unsupported?: boolean;
  /** What is needed to read the text. Undefined once it has been read. */
  unread?:
    | { source: "mail"; id: string; threadId: string; sizeEstimate: number }
    | { source: "drive"; file: DriveFileMeta };
}

/** An item or a whole source that couldn't be read. `key` is the item's key or the source's kind. */
export interface SourceFailure {
  key: string;
  error: string;
  /** "rate-limited" if Google was busy or didn't answer. That doesn't count as a failed attempt for the item. */
  reason: string;
  version?: string;
}

export const MAX_TEXT_CHARACTERS = 150_000;

export function cutText(text: string): { text: string; truncated: boolean } {
  if (lengthOfWords(text) <= MAX_TEXT_CHARACTERS) return { text, truncated: false };
  // Remove the spaces between table columns, to make room for more words.
  return { text: text.replace(/ {2,}/g, " ").slice(0, MAX_TEXT_CHARACTERS), truncated: true };
}

// A match can't start inside a word. Otherwise a long word without "@" would take quadratic time.
const ADDRESS = /(?<![a-z0-9._%+'-])[a-z0-9._%+'-]+@[a-z0-9-]+(?:\.[a-z0-9-]+)+/gi;

export function addressesIn(text: string): string[] {
  return [...new Set(text.match(ADDRESS)?.map((address) => address.toLowerCase()))];
}

/** Checks whether an address is in the list, or belongs to one of its domains or to a subdomain. */
export function isOfDomains(address: string, domains: readonly string[]): boolean {
  const wanted = address.toLowerCase();
  const domain = wanted.slice(wanted.lastIndexOf("@") + 1);
  return domains.some((entry) => {
    const known = entry.toLowerCase();
    if (known.includes("@")) return wanted === known;
    return domain === known || domain.endsWith(`.${known}`);
  });
}

export function dayOf(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

/** Formats an item for the agent's prompt. */
export function formatSourceForModel(item: BrainLoadItem): string {
  return [
    `Source kind: ${item.kind}`,
    `Title: ${item.title}`,
    `Date: ${item.date}`,
    `Participants: ${item.participants.join(", ") || "(none listed)"}`,
    "",
    "<source>",
    item.text,
    "</source>",
  ].join("\n");
}
