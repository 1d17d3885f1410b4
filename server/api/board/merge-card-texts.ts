import { splitNotes } from "../../../common/design-link.js";
import { additionTo, hasNewLines, withAddedNotes } from "../../../common/note-additions.js";
import type { Card } from "../../../common/records/board.js";
import { changedElsewhere } from "../../lib/edits/merge-edits.js";
import { mergeTyped } from "../../lib/edits/merge-texts.js";
import type { CardTexts } from "../../store/board/board-store.js";
import type { PageChanges } from "../../store/board/card-fields.js";

export interface TextOrigins {
  /** The texts as they were when the user started editing. */
  began: CardTexts;
  /**
   * Texts that were sent earlier, but got no answer. One of them may have been stored, and the user has continued from
   * there.
   */
  sent: { [Name in keyof CardTexts]?: readonly string[] | undefined };
}

type CardFields = Omit<PageChanges, "columnId">;

const TEXTS = ["title", "prompt", "notes"] as const;

/**
 * Separates the texts that can be merged from all other changes. Merging a text needs its earlier version in `began`.
 */
export function splitTyped(changes: CardFields, began: CardTexts): { typed: CardTexts; others: CardFields } {
  const typed: CardTexts = {};
  const others = { ...changes };
  for (const name of TEXTS) {
    if (changes[name] === undefined || began[name] === undefined) continue;
    typed[name] = changes[name];
    delete others[name];
  }
  return { typed, others };
}

/** Merges what the user typed with what others have changed in the same texts. Throws if that isn't possible. */
export async function mergeCardTexts(
  card: Readonly<Card>,
  typed: CardTexts,
  { began, sent }: TextOrigins,
): Promise<CardTexts> {
  const merged: CardTexts = {};
  const clashes: string[] = [];
  for (const name of TEXTS) {
    const text = typed[name];
    if (text === undefined) continue;
    const stored = card[name] ?? "";
    const before = began[name] ?? "";
    const arrived = sent[name]?.findLast(
      (earlier) => earlier.trim() && (isContinued(earlier, stored) || hasNewLines(earlier, before, stored)),
    );
    const versions = { typed: text, began: arrived ?? before, stored };
    const both = unlessBoth(versions) ?? (name === "title" ? null : await mergeNotes(versions));
    if (both === null) clashes.push(name);
    else merged[name] = both;
  }
  if (clashes.length > 0) throw changedElsewhere(clashes);
  return merged;
}

interface Versions {
  typed: string;
  began: string;
  stored: string;
}

const isContinued = (text: string, stored: string) => additionTo(text, stored) !== null;

/** Returns the changed text if only one side has changed it, or if both have made the same change. Null otherwise. */
function unlessBoth({ typed, began, stored }: Versions): string | null {
  if (stored === began || stored === typed) return typed;
  return typed === began ? stored : null;
}

async function mergeNotes({ typed, began, stored }: Versions): Promise<string | null> {
  const [ours, before, theirs] = [splitNotes(typed), splitNotes(began), splitNotes(stored)];
  const data = unlessBoth({ typed: ours.data, began: before.data, stored: theirs.data });
  const words = await mergeWords({ typed: ours.words, began: before.words, stored: theirs.words });
  if (data === null || words === null) return null;
  return data && words.trim() ? `${data}\n\n${words.trimStart()}` : data + words;
}

/**
 * Merges two versions of a text. Null if that isn't possible. First checks whether one side only added text at the end,
 * because merging by lines would treat that as a conflict with a change just before it.
 */
async function mergeWords(versions: Versions): Promise<string | null> {
  const { typed, began, stored } = versions;
  const one = unlessBoth(versions);
  if (one !== null) return one;
  if (isContinued(began, stored)) return withAddedNotes(typed, began, stored);
  if (isContinued(began, typed)) return withAddedNotes(stored, began, typed);
  return mergeTyped({ local: typed, base: began, incoming: stored });
}
