import { textOf } from "../../common/json.js";
import { UnsavedStorage } from "../kit/forms/unsaved-storage.js";
import { KeptState, useKeptState } from "../shell/kept-state.js";
import { keepUnsentText, unsentText, useUnsentText } from "../shell/unsent-text.js";

/*
 * Text fields that are emptied as soon as their text is being sent, so that the user can type on. `place` names a
 * field, such as the reply to one card. Its text is kept while the field isn't on the screen.
 */

/** The texts that are being sent, by `place`. */
const inFlight = new KeptState<Record<string, string | undefined>>({});
const interrupted = new UnsavedStorage("in flight", () =>
  Object.entries(inFlight.get()).flatMap(([name, value]) => (value ? [{ name, value, isOfTab: true }] : [])),
);

/** Returns the text that was being sent when the page was reloaded. The server may have received it. */
export const takeInterrupted = (place: string) => textOf(interrupted.take(place));

export interface Draft {
  text: string;
  /** The text that is being sent. Null if there is none. */
  inFlight: string | null;
  type: (text: string) => void;
}

export function useDraft(place: string): Draft {
  const text = useUnsentText(place);
  const sent = useKeptState(inFlight, (texts) => texts[place] ?? null);
  return { text, inFlight: sent, type: (typed) => keepUnsentText(place, typed) };
}

/** Empties the field and returns the text to send. Null if the field is blank or another text is still being sent. */
export function takeInFlight(place: string): string | null {
  const text = unsentText(place).trim();
  if (!text || inFlight.get()[place] !== undefined) return null;
  inFlight.change({ [place]: text });
  keepUnsentText(place, "");
  return text;
}

/**
 * Call this when sending has ended. If it failed, the text returns to the field, before whatever the user has typed
 * since.
 */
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
