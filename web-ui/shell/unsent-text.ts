import { useKeptState } from "./kept-state.js";
import { KeptTexts, useKeptText } from "./kept-texts.js";

const texts = new KeptTexts("texts");

/**
 * Returns what the user has typed in a field and not sent yet. `textKey` identifies the field, such as the comments of
 * one card. If the field disappears, its text is kept until it shows again.
 */
export function useUnsentText(textKey: string): string {
  return useKeptText(texts, textKey) ?? "";
}

export function unsentText(textKey: string): string {
  return texts.get()[textKey] ?? "";
}

/** Returns an unsent text for a dialog that has no field for it. Also finds a text that a closed tab has left. */
export function findUnsentText(textKey: string): string {
  texts.resume(textKey);
  return unsentText(textKey);
}

/** Like `useUnsentText`, but for a field that starts with a text, which the user may also delete. */
export function useTypedText(textKey: string, initial: string): [text: string, type: (text: string) => void] {
  return [useKeptText(texts, textKey) ?? initial, (typed) => keepUnsentText(textKey, typed)];
}

/**
 * Removes the texts whose `textKey` starts with `beginning`. Call this when the user discards them, or when all of them
 * were sent.
 */
export function dropUnsentTexts(beginning: string): void {
  texts.drop(beginning);
}

export function keepUnsentText(textKey: string, text: string): void {
  texts.change({ [textKey]: text });
}

/** Call this once a text was sent. Empties its field, unless the user has typed something else since. */
export function forgetSentText(textKey: string, sent: string): void {
  if (texts.get()[textKey] === sent) texts.change({ [textKey]: "" });
}

/** Returns all unsent texts whose key starts with `beginning`, as one text with empty lines between them. */
export function useUnsentTexts(beginning: string): string {
  return useKeptState(texts, (all) =>
    Object.entries(all)
      .flatMap(([textKey, text]) => (textKey.startsWith(beginning) && text?.trim()) || [])
      .join("\n\n"),
  );
}

/** Whether there is an unsent text whose `textKey` starts with `beginning`. */
export function hasUnsentText(beginning: string): boolean {
  return texts.hasText(beginning);
}
