import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime } from "../../shell/under-way.js";

const FRESH_MS = 60_000;

/** Whether an agent is available to write drafts. */
export function useCanDraft(): boolean {
  return rpc.focus.git.draftAvailable.useQuery(undefined, { staleTime: FRESH_MS }).data?.available ?? false;
}

/**
 * Replaces a field's text with an agent's draft. If the user has changed the text in the meantime, adds the draft
 * below.
 */
export function withDraft(now: string, atClick: string, draft: string): string {
  return now === atClick || now.trim() === "" ? draft : `${now.trimEnd()}\n\n${draft}`;
}

/** Asks an agent for a draft, and shows the error if that fails. Returns null if there is none. */
export async function askForDraft<Draft extends { available: boolean }>(
  name: string,
  what: string,
  ask: () => Promise<Draft>,
): Promise<Draft | null> {
  try {
    const draft = await runOnceAtATime(name, ask);
    return draft?.available ? draft : null;
  } catch (error) {
    showToast(`Could not draft ${what}: ${errorSentence(error)}`, "error");
    return null;
  }
}
