import type { BrainLoadKind } from "../../../common/records/brain-load.js";
import type { DriveFileMeta } from "../../agents/google-services.js";
import { lengthOfWords } from "../../lib/documents/page-text.js";

/** A mail, document or meeting note that may hold facts for a client's brain. */
export interface BrainLoadItem {
  /** "drive:<file id>", "gmail:<Message-ID>" or "gmail:id:<message id>". */
  key: string;
  /** Tells two states of the source apart. That of a document is known once it has been read. */
  version: string;
  kind: BrainLoadKind;
  title: string;
  url: string;
  /** "YYYY-MM-DD". */
  date: string;
  modifiedAt: number;
  /** Mail addresses in lower case. */
  participants: string[];
  /** Sent to many. */
  bulk: boolean;
  text: string;
  /** Only the beginning of the text is there. */
  truncated: boolean;
  /** A document without text. */
  unsupported?: boolean;
  /** What is needed to read it; absent when that was done. */
  unread?:
    | { source: "mail"; id: string; threadId: string; sizeEstimate: number }
    | { source: "drive"; file: DriveFileMeta };
}

/** What could not be looked at: an item by its key, or a whole source by its kind. */
export interface SourceFailure {
  key: string;
  error: string;
  /** "rate-limited" when Google could not be asked: that is nothing against the item. */
  reason: string;
  version?: string;
}

export const MAX_TEXT_CHARACTERS = 150_000;

export function cutText(text: string): { text: string; truncated: boolean } {
  if (lengthOfWords(text) <= MAX_TEXT_CHARACTERS) return { text, truncated: false };
  // Where not all can be read, more words count for more than the columns of tables.
  return { text: text.replace(/ {2,}/g, " ").slice(0, MAX_TEXT_CHARACTERS), truncated: true };
}

// No match begins inside a word, or a long one without "@" takes time by its square.
const ADDRESS = /(?<![a-z0-9._%+'-])[a-z0-9._%+'-]+@[a-z0-9-]+(?:\.[a-z0-9-]+)+/gi;

export function addressesIn(text: string): string[] {
  return [...new Set(text.match(ADDRESS)?.map((address) => address.toLowerCase()))];
}

/** Whether an address is one of the client's, or belongs to one of the domains or to a domain below it. */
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

/** How the model gets to see it. */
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
