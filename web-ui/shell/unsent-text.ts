import { keepOverReload } from "../kit/forms/over-reload.js";
import { KeptState, useKeptState } from "./kept-state.js";

/** By place. */
type Texts = Record<string, string | undefined>;

const left = Object.entries(keepOverReload("voxbury:unsentTexts", () => texts.get()));
const texts: KeptState<Texts> = new KeptState(
  Object.fromEntries(left.flatMap(([place, text]) => (typeof text === "string" ? [[place, text]] : []))),
);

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

/** For a field that begins with a text of its own, which the user may also empty. */
export function useTypedText(place: string, initial: string): [text: string, type: (text: string) => void] {
  const text = useKeptState(texts, (all) => all[place]);
  return [text ?? initial, (typed) => keepUnsentText(place, typed)];
}

/** When the user gives them up, or all of them have arrived. */
export function dropUnsentTexts(beginning: string): void {
  const places = Object.keys(texts.get()).filter((place) => place.startsWith(beginning));
  texts.change(Object.fromEntries(places.map((place) => [place, undefined])));
}

export function keepUnsentText(place: string, text: string): void {
  texts.change({ [place]: text });
}

/** Once a text has arrived. What was typed meanwhile stays. */
export function forgetSentText(place: string, sent: string): void {
  if (texts.get()[place] === sent) texts.change({ [place]: "" });
}

/** Whether anything waits at the places whose names begin so. */
export function hasUnsentText(beginning: string): boolean {
  return Object.entries(texts.get()).some(([place, text]) => place.startsWith(beginning) && text?.trim());
}
