import { keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";

/** The reply that the user has typed below a thread's header. */
export function useReplyText(threadId: string): [text: string, type: (text: string) => void] {
  const place = `inbox reply ${threadId}`;
  return [useUnsentText(place), (text) => keepUnsentText(place, text)];
}
