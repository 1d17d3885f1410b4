import type { BrainLoadItem } from "../item.js";
import type { Candidate } from "./candidates.js";

export type LocalReason =
  "evidence-not-found" | "owner-not-found" | "speaker-not-participant" | "date-mismatch";

const SHORTEST_EVIDENCE = 20;
const FEWEST_WORDS = 4;

/**
 * Checks a candidate's quote, names and date against its source. Returns the reason why it fails. Null if it passes.
 */
export function verifyCandidate(candidate: Candidate, item: BrainLoadItem): LocalReason | null {
  return verifierOf(item)(candidate);
}

/**
 * Returns a function like `verifyCandidate` for many candidates of one source. It prepares the source's text only once.
 */
export function verifierOf(item: BrainLoadItem): (candidate: Candidate) => LocalReason | null {
  const text = normalise(item.text);
  return ({ evidence, owner, speakers, date }) => {
    const quote = normalise(evidence);
    const isLongEnough = quote.length >= SHORTEST_EVIDENCE && quote.split(" ").length >= FEWEST_WORDS;
    if (!isLongEnough || !text.includes(quote)) return "evidence-not-found";
    if (owner && !hasWord(text, owner)) return "owner-not-found";
    if (!speakers.every((speaker) => isKnown(speaker, text, item.participants)))
      return "speaker-not-participant";
    return date === item.date ? null : "date-mismatch";
  };
}

function isKnown(
  { name, email }: Candidate["speakers"][number],
  text: string,
  participants: readonly string[],
): boolean {
  const address = email?.trim().toLowerCase();
  if (address) {
    if (participants.includes(address)) return true;
    if (!text.includes(normalise(address))) return false;
  }
  return hasWord(text, name);
}

/**
 * Removes differences that don't change the meaning: kinds of quotation marks, emphasis, line breaks and table cells.
 */
export function normalise(text: string): string {
  return text
    .toLowerCase()
    .replace(/[\u2018-\u201b]/g, "'")
    .replace(/[\u201c-\u201f]/g, '"')
    .replace(/[\\*_#`|]/g, "")
    .replace(/\s+/g, " ")
    .trim();
}

/** Checks whether a name occurs in the text as a whole word. */
function hasWord(text: string, name: string): boolean {
  const word = normalise(name);
  if (!word) return false;
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    const before = /[\p{L}\p{N}]$/u.test(text.slice(Math.max(0, at - 2), at));
    const after = /^[\p{L}\p{N}]/u.test(text.slice(at + word.length, at + word.length + 2));
    if (!before && !after) return true;
  }
  return false;
}
