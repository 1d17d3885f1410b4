import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { showQuestion } from "../../console/chats/questions.js";
import { keepSession, lastReadSession } from "../../session/session-cache.js";

export type InjectionTarget = RpcInputs["focus"]["inject"]["target"];

interface InjectOptions {
  sessionId: string;
  injectionId: string;
  target: InjectionTarget;
  /** Whether to delete the prompt once it was sent. */
  isSpent: boolean;
}

const nameOf = (injectionId: string) => `inject ${injectionId}`;

export function useIsInjecting(injectionId: string): boolean {
  return useIsUnderWay(nameOf(injectionId));
}

/**
 * Sends a saved prompt to the agent or to a side chat. That can take minutes, and continues even if the user closes the
 * panel. Returns true once it was sent, even if the chat answers with an error. Returns false if it could not be sent
 * and the user has seen why, and null if it is already being sent.
 */
export async function injectPrompt(options: InjectOptions): Promise<boolean | null> {
  try {
    return await runOnceAtATime(nameOf(options.injectionId), () => inject(options));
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
