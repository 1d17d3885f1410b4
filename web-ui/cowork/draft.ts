import { textOf } from "../../common/json.js";
import { Drawer } from "../kit/forms/drawer.js";
import { KeptState, useKeptState } from "../shell/kept-state.js";
import { keepUnsentText, unsentText, useUnsentText } from "../shell/unsent-text.js";

/*
 * Fields that are empty as soon as their text is on its way, so that the user types on. Text and what is on its way
 * belong to a place, such as the reply to one card, and outlive the field.
 */

/** By place. */
const inFlight = new KeptState<Record<string, string | undefined>>({});
const cutOff = new Drawer("in flight", () =>
  Object.entries(inFlight.get()).flatMap(([name, value]) => (value ? [{ name, value, isOfTab: true }] : [])),
);

/** What was being sent when the page was loaded anew. It may have arrived all the same. */
export const takeCutOff = (place: string) => textOf(cutOff.take(place));

export interface Draft {
  text: string;
  /** What is being sent; null while nothing is. */
  inFlight: string | null;
  type: (text: string) => void;
}

export function useDraft(place: string): Draft {
  const text = useUnsentText(place);
  const sent = useKeptState(inFlight, (texts) => texts[place] ?? null);
  return { text, inFlight: sent, type: (typed) => keepUnsentText(place, typed) };
}

/** Empties the field and gives what is to be sent. Null: it is blank, or another text is still on its way. */
export function takeInFlight(place: string): string | null {
  const text = unsentText(place).trim();
  if (!text || inFlight.get()[place] !== undefined) return null;
  inFlight.change({ [place]: text });
  keepUnsentText(place, "");
  return text;
}

/** What did not arrive comes back, before whatever was typed meanwhile. */
export function settleInFlight(place: string, hasArrived: boolean): void {
  const sent = inFlight.get()[place];
  if (sent === undefined) return;
  inFlight.change({ [place]: undefined });
  if (!hasArrived) putBack(place, sent);
}

export function putBack(place: string, text: string): void {
  const typed = unsentText(place);
  keepUnsentText(place, typed.trim() ? `${text}\n\n${typed}` : text);
}
