import { useKeptState } from "./kept-state.js";
import { KeptTexts, useKeptText } from "./kept-texts.js";

const texts = new KeptTexts("texts");

/**
 * What somebody typed into a field and has not sent yet. It belongs to a place, such as the comments of one card, and
 * is there again when its field is.
 */
export function useUnsentText(place: string): string {
  return useKeptText(texts, place) ?? "";
}

export function unsentText(place: string): string {
  return texts.get()[place] ?? "";
}

/** For what opens with the text, and shows no field of its own for it: a closed tab may have left one. */
export function findUnsentText(place: string): string {
  texts.resume(place);
  return unsentText(place);
}

/** For a field that begins with a text of its own, which the user may also empty. */
export function useTypedText(place: string, initial: string): [text: string, type: (text: string) => void] {
  return [useKeptText(texts, place) ?? initial, (typed) => keepUnsentText(place, typed)];
}

/** When the user gives them up, or all of them have arrived. */
export function dropUnsentTexts(beginning: string): void {
  texts.drop(beginning);
}

export function keepUnsentText(place: string, text: string): void {
  texts.change({ [place]: text });
}

/** Once a text has arrived. What was typed meanwhile stays. */
export function forgetSentText(place: string, sent: string): void {
  if (texts.get()[place] === sent) texts.change({ [place]: "" });
}

/** All that waits at the places whose names begin so. */
export function useUnsentTexts(beginning: string): string {
  return useKeptState(texts, (all) =>
    Object.entries(all)
      .flatMap(([place, text]) => (place.startsWith(beginning) && text?.trim()) || [])
      .join("\n\n"),
  );
}

/** Whether anything waits at the places whose names begin so. */
export function hasUnsentText(beginning: string): boolean {
  return texts.hasText(beginning);
}
