import { withAddedNotes } from "../../../common/note-additions.js";

/** What a text field holds that the user has typed into. */
export interface TextDraft {
  text: string;
  /** As much of it as the server has. */
  saved: string;
  /** The stored text that it goes by: what others make of that is brought together with it. */
  base: string;
  /** What was sent since it was last stored. One of these may have arrived although no answer came. */
  sent?: readonly string[];
}

/** Typed back to the old text, it is a change to what may have arrived. */
export function isUnsaved({ text, saved, sent = [] }: TextDraft): boolean {
  return text !== saved || sent.some((earlier) => earlier !== text);
}

export function withSent(draft: TextDraft, text: string): TextDraft {
  return { ...draft, sent: [...new Set([...(draft.sent ?? []), text])] };
}

export function typeInto(draft: TextDraft | undefined, stored: string, text: string): TextDraft {
  return draft ? { ...draft, text } : { text, saved: stored, base: stored };
}

/** Once what was sent is stored, perhaps together with what others have made of the text. */
export function settleDraft({ text }: TextDraft, sent: string, stored: string): TextDraft {
  const withTheirs = withAddition(text, sent, stored);
  if (withTheirs !== text) return { text: withTheirs, saved: withAddition(sent, sent, stored), base: stored };
  if (text === sent) return { text: stored, saved: stored, base: stored };
  // What was typed since goes on from what was sent: the next save brings both together.
  return { text, saved: sent, base: sent };
}

/**
 * After a read. What the user has typed stays, with what it began from, and takes in additions if the text is one that
 * others write on. A draft without unsaved words gives way. Undefined: the field can show what is stored.
 */
export function followStored(
  draft: TextDraft,
  stored: string,
  takesAdditions: boolean,
): TextDraft | undefined {
  const { text, saved, base, sent } = draft;
  if (stored === base) return text === stored && sent === undefined ? undefined : draft;
  const arrived = sent?.findLast(
    (earlier) => stored === earlier || (takesAdditions && hasAddition(earlier, stored)),
  );
  if (arrived !== undefined) return followStored(settleDraft(draft, arrived, stored), stored, false);
  const next = takesAdditions ? withAddition(text, base, stored) : text;
  if (next !== text) return { text: next, saved: withAddition(saved, base, stored), base: stored };
  return isUnsaved(draft) && text !== stored ? draft : undefined;
}

function hasAddition(sent: string, stored: string): boolean {
  return withAddedNotes(sent, sent, stored) !== sent;
}

/** The blanks at the text's end stay, unlike on the server: somebody may be about to type behind them. */
function withAddition(text: string, begunFrom: string, stored: string): string {
  const merged = withAddedNotes(text, begunFrom, stored);
  return merged === text ? text : text + merged.slice(text.trimEnd().length);
}

/** One that a page before this one has left. */
export function readDraft(value: unknown): TextDraft | undefined {
  const { text, saved, base, sent } = Object(value);
  if (typeof text !== "string" || typeof saved !== "string" || typeof base !== "string") return undefined;
  const earlier = [sent].flat().filter((each) => typeof each === "string");
  return { text, saved, base, ...(earlier.length > 0 && { sent: earlier }) };
}
