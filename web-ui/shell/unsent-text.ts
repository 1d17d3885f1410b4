import { KeptState, useKeptState } from "./kept-state.js";

/** By place. Kept for the life of the page. */
const texts = new KeptState<Record<string, string>>({});

/**
 * What somebody typed into a field and has not sent yet. It belongs to a place, such as the comments of one card, and
 * is there again when its field is.
 */
export function useUnsentText(place: string): string {
  return useKeptState(texts, (all) => all[place] ?? "");
}

export function unsentText(place: string): string {
  return texts.get()[place] ?? "";
}

export function keepUnsentText(place: string, text: string): void {
  texts.change({ [place]: text });
}

/** Once a text has arrived. What was typed meanwhile stays. */
export function forgetSentText(place: string, sent: string): void {
  if (texts.get()[place] === sent) texts.change({ [place]: "" });
}
