import { keepUnsentText, useUnsentText } from "../../../shell/unsent-text.js";

/** Returns the reply that the user has typed below a thread's header, and a function that changes it. */
export function useReplyText(threadId: string): [text: string, type: (text: string) => void] {
  const textKey = `inbox reply ${threadId}`;
  return [useUnsentText(textKey), (text) => keepUnsentText(textKey, text)];
}
