import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcInputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { keepSession } from "../../session/session-cache.js";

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
  const answer = await server.focus.inject.mutate({ sessionId, injectionId, target }, longCall);
  const { childHistory, localHistory } = pageCache.focus;
  if (target.kind === "child") void childHistory.invalidate({ sessionId });
  else void localHistory.invalidate({ sessionId });
  if (answer.error) {
    showToast(answer.error, "error");
    return true;
  }
  if (isSpent) keepSession(await server.focus.deleteInjection.mutate({ sessionId, injectionId }));
  showToast(isSpent ? "Injected and deleted" : "Injected", "success");
  return true;
}
