import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { forgetSentText, keepUnsentText, unsentText } from "../../shell/unsent-text.js";
import { askForDraft, withDraft } from "./drafts.js";
import { refreshBranch, refreshChanges } from "./git-steps.js";

/** Where the message waits that is being written. */
export const messagePlace = (sessionId: string) => `focus ${sessionId} commit`;

/** The sessions whose next commit is to take the place of the last one: a message for that is not one for a new one. */
const amending = new KeptState<Record<string, boolean | undefined>>({});

export function useAmend(sessionId: string): [isAmend: boolean, setAmend: (isAmend: boolean) => void] {
  const isAmend = useKeptState(amending, (all) => all[sessionId] ?? false);
  return [isAmend, (next) => amending.change({ [sessionId]: next })];
}

/** The boxes on the page: each shows the refusal of its session's commit. */
const boxes = new Map<string, (refusal: string | null) => void>();

/** Returns the function that ends it. */
export function showRefusals(sessionId: string, show: (refusal: string | null) => void): () => void {
  boxes.set(sessionId, show);
  return () => {
    if (boxes.get(sessionId) === show) boxes.delete(sessionId);
  };
}

/** A hook can take minutes, and the user may be anywhere by then. */
export async function commit(sessionId: string, amend: boolean): Promise<void> {
  const message = unsentText(messagePlace(sessionId));
  boxes.get(sessionId)?.(null);
  await onceAtATime(`commit ${sessionId}`, async () => {
    try {
      const { ok, output } = await server.focus.git.commit.mutate({ sessionId, message, amend }, longCall);
      if (!ok) return refuse(sessionId, output || "Git refused the commit.");
      forgetSentText(messagePlace(sessionId), message);
      amending.change({ [sessionId]: false });
      showToast(amend ? "Commit amended" : "Committed", "success");
    } catch (error) {
      refuse(sessionId, errorSentence(error));
    } finally {
      refreshChanges(sessionId);
      refreshBranch(sessionId);
    }
  });
}

export function useIsCommitting(sessionId: string): boolean {
  return useIsUnderWay(`commit ${sessionId}`);
}

function refuse(sessionId: string, sentence: string): void {
  const show = boxes.get(sessionId);
  if (show) show(sentence);
  else showToast(`Commit failed: ${sentence}`, "error", { sticky: true });
}

export async function draftMessage(sessionId: string): Promise<void> {
  const place = messagePlace(sessionId);
  const atClick = unsentText(place);
  const draft = await askForDraft(`draft ${sessionId}`, "a message", () =>
    server.focus.git.draftMessage.mutate({ sessionId }, longCall),
  );
  if (draft?.text) keepUnsentText(place, withDraft(unsentText(place), atClick, draft.text));
}

export function useIsDrafting(sessionId: string): boolean {
  return useIsUnderWay(`draft ${sessionId}`);
}
