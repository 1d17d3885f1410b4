import { dropUnsentTexts, hasUnsentText, keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";

/*
 * What somebody has typed below a thread's header. There is one such text: it goes when another thread is opened, and
 * not with the screen.
 */

const PLACES = "inbox reply ";

export function useReplyText(threadId: string): [text: string, type: (text: string) => void] {
  const place = PLACES + threadId;
  return [useUnsentText(place), (text) => keepUnsentText(place, text)];
}

/** For the thread that is being opened. */
export function openReplyOf(threadId: string): void {
  if (!hasUnsentText(PLACES + threadId)) dropUnsentTexts(PLACES);
}
