import type { RpcOutputs } from "../../../kit/rpc.js";

export interface Exchange {
  q: string;
  a: string;
  error: boolean;
  /** Whether the question is still waiting for its answer. */
  isAsked?: true;
}

/** Pairs each question with its answer. A question without an answer counts as failed. */
export function localChatExchanges(messages: RpcOutputs["focus"]["localHistory"]): Exchange[] {
  const exchanges: Exchange[] = [];
  for (const { role, content, error = "(no reply — request failed)", ...rest } of messages) {
    const last = exchanges.at(-1);
    if (role === "user") exchanges.push({ q: content, a: error, error: true, ...rest });
    else if (last) Object.assign(last, { a: content, error: false });
  }
  return exchanges;
}
