import { textOf } from "../../common/json.js";
import { UnsavedStorage } from "../kit/forms/unsaved-storage.js";
import { KeptState, useKeptState } from "../shell/kept-state.js";
import { keepUnsentText, unsentText, useUnsentText } from "../shell/unsent-text.js";

/*
 * Text fields that are emptied as soon as their text is being sent, so that the user can type on. `textKey` names a
 * field, such as the reply to one card. Its text is kept while the field isn't on the screen.
 */

/** The texts that are being sent, by `textKey`. */
const inFlight = new KeptState<Record<string, string | undefined>>({});
const interrupted = new UnsavedStorage("in flight", () =>
  Object.entries(inFlight.get()).flatMap(([name, value]) => (value ? [{ name, value, isOfTab: true }] : [])),
);

/** Returns the text that was being sent when the page was reloaded. The server may have received it. */
export const takeInterrupted = (textKey: string) => textOf(interrupted.take(textKey));

export interface Draft {
  text: string;
  /** The text that is being sent. Null if there is none. */
  inFlight: string | null;
  type: (text: string) => void;
}

export function useDraft(textKey: string): Draft {
  const text = useUnsentText(textKey);
  const sent = useKeptState(inFlight, (texts) => texts[textKey] ?? null);
  return { text, inFlight: sent, type: (typed) => keepUnsentText(textKey, typed) };
}

/** Empties the field and returns the text to send. Null if the field is blank or another text is still being sent. */
export function takeInFlight(textKey: string): string | null {
  const text = unsentText(textKey).trim();
  if (!text || inFlight.get()[textKey] !== undefined) return null;
  inFlight.change({ [textKey]: text });
  keepUnsentText(textKey, "");
  return text;
}

/**
 * Call this when sending has ended. If it failed, the text returns to the field, before whatever the user has typed
 * since.
 */
export function settleInFlight(textKey: string, hasArrived: boolean): void {
  const sent = inFlight.get()[textKey];
  if (sent === undefined) return;
  inFlight.change({ [textKey]: undefined });
  if (!hasArrived) putBack(textKey, sent);
}

export function putBack(textKey: string, text: string): void {
  const typed = unsentText(textKey);
  keepUnsentText(textKey, typed.trim() ? `${text}\n\n${typed}` : text);
}
