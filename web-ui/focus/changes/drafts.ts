import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { onceAtATime } from "../../shell/under-way.js";

const FRESH_MS = 60_000;

/** Whether there is an agent to write texts for the user. */
export function useCanDraft(): boolean {
  return rpc.focus.git.draftAvailable.useQuery(undefined, { staleTime: FRESH_MS }).data?.available ?? false;
}

/** A draft takes the place of the text that it was asked for, and goes below one that was changed meanwhile. */
export function withDraft(now: string, atClick: string, draft: string): string {
  return now === atClick || now.trim() === "" ? draft : `${now.trimEnd()}\n\n${draft}`;
}

/** Null when there is none, which the user was told. */
export async function askForDraft<Draft extends { available: boolean }>(
  name: string,
  what: string,
  ask: () => Promise<Draft>,
): Promise<Draft | null> {
  try {
    const draft = await onceAtATime(name, ask);
    return draft?.available ? draft : null;
  } catch (error) {
    showToast(`Could not draft ${what}: ${errorSentence(error)}`, "error");
    return null;
  }
}
