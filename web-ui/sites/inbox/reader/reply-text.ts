import { keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";

/** Returns the reply that the user has typed below a thread's header, and a function that changes it. */
export function useReplyText(threadId: string): [text: string, type: (text: string) => void] {
  const place = `inbox reply ${threadId}`;
  return [useUnsentText(place), (text) => keepUnsentText(place, text)];
}
