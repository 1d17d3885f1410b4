import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { pageCache } from "../../../shell/page-cache.js";
import { forgetSentText, keepUnsentText, unsentText } from "../../../shell/unsent-text.js";

/** A conversation without a terminal: a side chat, or the one with the session's local model. */
export interface Chat {
  sessionId: string;
  /** The id of the side chat. Null for the local model. */
  childId: string | null;
}

/**
 * Questions from this page that are being answered, by chat. An answer can take minutes, so it must not depend on the
 * chat being open.
 */
const asked = new KeptState<Record<string, string | undefined>>({});

export function chatKey({ sessionId, childId }: Chat): string {
  return `focus ${sessionId} chat ${childId ?? ""}`;
}

export function useQuestion(chat: Chat): string | null {
  return useKeptState(asked, (all) => all[chatKey(chat)] ?? null);
}

export async function ask(chat: Chat, text: string): Promise<void> {
  const textKey = chatKey(chat);
  if (asked.get()[textKey] !== undefined) return;
  forgetSentText(textKey, unsentText(textKey));
  await showQuestion(chat, text, async () => {
    try {
      await send(chat, text);
    } catch (error) {
      showToast(errorSentence(error), "error");
      // Keep both texts, because the user may have typed something else in the meantime.
      keepUnsentText(textKey, [text, unsentText(textKey)].filter(Boolean).join("\n\n"));
    }
  });
}

/** Shows a question in its chat while `work` sends it and waits for the answer. */
export async function showQuestion<T>(chat: Chat, text: string, work: () => Promise<T>): Promise<T> {
  const textKey = chatKey(chat);
  // Only show one question per chat here. Others appear as soon as the server lists them.
  const isFirst = asked.get()[textKey] === undefined;
  if (isFirst) asked.change({ [textKey]: text });
  try {
    return await work();
  } finally {
    await reloadChat(chat);
    if (isFirst) asked.change({ [textKey]: undefined });
  }
}

function send({ sessionId, childId }: Chat, text: string): Promise<unknown> {
  return childId === null
    ? server.focus.localChat.mutate({ sessionId, message: text }, longCall)
    : server.focus.childQuery.mutate({ sessionId, childId, prompt: text }, longCall);
}

/**
 * Reloads a chat. The caller waits for this, because otherwise the question would disappear before its answer is shown.
 */
function reloadChat({ sessionId, childId }: Chat): Promise<void> {
  const { localHistory, childHistory } = pageCache.focus;
  return childId === null
    ? localHistory.invalidate({ sessionId })
    : childHistory.invalidate({ sessionId, childId });
}
