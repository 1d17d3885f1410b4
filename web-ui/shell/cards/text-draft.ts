import { withAddedNotes } from "../../../common/note-additions.js";

/** A text that the user is editing. */
export interface TextDraft {
  text: string;
  /** The text that counts as saved. The draft is unsaved while `text` differs from it. */
  saved: string;
  /** The stored text that the edit started from. Changes that others have made since are merged with the edit. */
  base: string;
  /**
   * The texts that were sent since the last confirmed save. The server may have stored one of them although no response
   * came.
   */
  sent?: readonly string[];
}

/**
 * Whether the draft has to be saved. If the server may have stored an earlier attempt, even the original text has to be
 * saved again.
 */
export function isUnsaved({ text, saved, sent = [] }: TextDraft): boolean {
  return text !== saved || sent.some((earlier) => earlier !== text);
}

export function withSent(draft: TextDraft, text: string): TextDraft {
  return { ...draft, sent: [...new Set([...(draft.sent ?? []), text])] };
}

export function typeInto(draft: TextDraft | undefined, stored: string, text: string): TextDraft {
  return draft ? { ...draft, text } : { text, saved: stored, base: stored };
}

/** Returns the draft after `sent` was stored. `stored` may also contain changes by others. */
export function settleDraft({ text }: TextDraft, sent: string, stored: string): TextDraft {
  const withTheirs = withAddition(text, sent, stored);
  if (withTheirs !== text) return { text: withTheirs, saved: withAddition(sent, sent, stored), base: stored };
  if (text === sent) return { text: stored, saved: stored, base: stored };
  // What the user has typed since is based on `sent`. The next save merges it with the changes by others.
  return { text, saved: sent, base: sent };
}

/**
 * Updates a draft after the card was read again. Unsaved text stays, and `takesAdditions` adds what others have
 * appended to the stored text. Returns undefined if the field can show the stored text.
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

/**
 * Adds what others have appended to the stored text. Keeps the spaces at the end of the text, unlike the server,
 * because the user may be about to continue typing after them.
 */
function withAddition(text: string, original: string, stored: string): string {
  const merged = withAddedNotes(text, original, stored);
  return merged === text ? text : text + merged.slice(text.trimEnd().length);
}

/** Reads a draft that was stored when the page was last closed or reloaded. Undefined if it isn't valid. */
export function readDraft(value: unknown): TextDraft | undefined {
  const { text, saved, base, sent } = Object(value);
  if (typeof text !== "string" || typeof saved !== "string" || typeof base !== "string") return undefined;
  const earlier = [sent].flat().filter((each) => typeof each === "string");
  return { text, saved, base, ...(earlier.length > 0 && { sent: earlier }) };
}
