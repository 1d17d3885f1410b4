import { isObject, parseJson } from "../../common/json.js";
import { KeptState, useKeptState } from "./kept-state.js";

const STORED_KEY = "voxbury:unsentTexts";

/** By place. */
const texts = new KeptState<Record<string, string | undefined>>(takeStored());

// A reload must not cost anybody a text. It lies in the browser's storage no longer than that takes, since some hold keys.
if (typeof window !== "undefined") window.addEventListener("pagehide", store);

function store(): void {
  try {
    sessionStorage.setItem(STORED_KEY, JSON.stringify(texts.get()));
  } catch {
    // Full or forbidden.
  }
}

function takeStored(): Record<string, string | undefined> {
  try {
    const stored = parseJson(globalThis.sessionStorage?.getItem(STORED_KEY) ?? "");
    globalThis.sessionStorage?.removeItem(STORED_KEY);
    const entries = Object.entries(isObject(stored) ? stored : {});
    return Object.fromEntries(
      entries.flatMap(([place, text]) => (typeof text === "string" ? [[place, text]] : [])),
    );
  } catch {
    return {};
  }
}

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
