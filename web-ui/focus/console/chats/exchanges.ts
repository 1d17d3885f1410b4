import type { LocalChatMessage } from "../../../../common/records/focus-session.js";

export interface Exchange {
  q: string;
  a: string;
  error: boolean;
}

/** A request that failed leaves its question without an answer. */
export function localChatExchanges(messages: readonly LocalChatMessage[]): Exchange[] {
  const exchanges: Exchange[] = [];
  for (const { role, content } of messages) {
    const last = exchanges.at(-1);
    if (role === "user") exchanges.push({ q: content, a: "(no reply — request failed)", error: true });
    else if (last) Object.assign(last, { a: content, error: false });
  }
  return exchanges;
}
