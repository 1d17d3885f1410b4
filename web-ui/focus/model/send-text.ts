import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const nameOf = (sessionId: string, text: string) => `send ${sessionId} ${text}`;

/**
 * Types a text into the agent's terminal, and shows the error if that fails. While a text is being sent, a second click
 * doesn't send it again. `notice` is the notice for the user once the text was sent.
 */
export async function sendText(sessionId: string, text: string, notice?: string): Promise<void> {
  try {
    const isSent = await runOnceAtATime(nameOf(sessionId, text), async () => {
      await server.focus.sendCommand.mutate({ sessionId, text }, longCall);
      return true;
    });
    if (isSent && notice) showToast(notice, "success");
  } catch (error) {
    showToast(errorSentence(error), "error");
  }
}

export function useIsSending(sessionId: string, text: string): boolean {
  return useIsUnderWay(nameOf(sessionId, text));
}
