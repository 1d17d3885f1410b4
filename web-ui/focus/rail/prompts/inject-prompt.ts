import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { onceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { showQuestion } from "../../console/chats/questions.js";
import { keepSession, lastReadSession } from "../../session/session-cache.js";

export type InjectionTarget = RpcInputs["focus"]["inject"]["target"];

interface InjectOptions {
  sessionId: string;
  injectionId: string;
  target: InjectionTarget;
  /** Deletes the prompt once it has arrived. */
  isSpent: boolean;
}

const nameOf = (injectionId: string) => `inject ${injectionId}`;

export function useIsInjecting(injectionId: string): boolean {
  return useIsUnderWay(nameOf(injectionId));
}

/**
 * Gives a saved prompt to the agent or to a chat. That can take minutes, and what follows doesn't need the card that
 * was clicked. True when it has arrived, and false when the user has been told why not; null for a click too many.
 */
export async function injectPrompt(options: InjectOptions): Promise<boolean | null> {
  try {
    return await onceAtATime(nameOf(options.injectionId), () => inject(options));
  } catch (error) {
    showToast(errorSentence(error), "error");
    return false;
  }
}

async function inject({ sessionId, injectionId, target, isSpent }: InjectOptions): Promise<boolean> {
  const send = () => server.focus.inject.mutate({ sessionId, injectionId, target }, longCall);
  const session = lastReadSession(sessionId);
  const text = session?.injections.find(({ id }) => id === injectionId)?.body ?? "";
  const isChat = target.kind === "child" || session?.runtime === "local";
  const chat = { sessionId, childId: target.childId ?? null };
  const answer = await (isChat ? showQuestion(chat, text, send) : send());
  if (answer.error) {
    showToast(answer.error, "error");
    return true;
  }
  if (isSpent) keepSession(await server.focus.deleteInjection.mutate({ sessionId, injectionId }));
  showToast(isSpent ? "Injected and deleted" : "Injected", "success");
  return true;
}
