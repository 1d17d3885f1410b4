import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptTexts, useKeptText } from "../../shell/kept-texts.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { forgetSentText, keepUnsentText, unsentText } from "../../shell/unsent-text.js";
import { askForDraft, withDraft } from "./drafts.js";
import { refreshBranch, refreshChanges } from "./git-steps.js";

/** Returns the name under which an unsent commit message is kept. */
export const messageKey = (sessionId: string) => `focus ${sessionId} commit`;

/**
 * The sessions whose next commit amends the last one, each with the old message that was put into the field. If the
 * user hasn't changed that message, it is removed when they turn amending off. Survives a reload, like the text in the
 * field.
 */
const amending = new KeptTexts("amending");

export function useAmend(sessionId: string): boolean {
  return useKeptText(amending, sessionId) !== undefined;
}

/**
 * Turns amending on or off. Turning it on puts the last commit's message into an empty field. Turning it off removes
 * that message again, unless the user has changed it.
 */
export async function chooseAmend(sessionId: string, isAmend: boolean): Promise<void> {
  const textKey = messageKey(sessionId);
  const given = amending.get()[sessionId];
  amending.change({ [sessionId]: isAmend ? "" : undefined });
  if (!isAmend) {
    if (given) forgetSentText(textKey, given);
    return;
  }
  try {
    const { message } = await server.focus.git.lastMessage.query({ sessionId });
    if (amending.get()[sessionId] === undefined || unsentText(textKey).trim() !== "") return;
    amending.change({ [sessionId]: message });
    keepUnsentText(textKey, message);
  } catch (error) {
    showToast(`Could not read the last message: ${errorSentence(error)}`, "error");
  }
}

/** By session, the function with which the open commit box shows why a commit was refused. */
const boxes = new Map<string, (refusal: string | null) => void>();

/** Lets a commit box show why a session's commit was refused. Returns the function that ends this. */
export function showRefusals(sessionId: string, show: (refusal: string | null) => void): () => void {
  boxes.set(sessionId, show);
  return () => {
    if (boxes.get(sessionId) === show) boxes.delete(sessionId);
  };
}

const commitName = (sessionId: string) => `commit ${sessionId}`;

/**
 * Commits the staged files. A git hook can take minutes, so errors are shown even if the commit box was closed by then.
 */
export async function commit(
  sessionId: string,
  amend: boolean,
  onOpenCommit: (hash: string) => void,
): Promise<void> {
  const message = unsentText(messageKey(sessionId));
  boxes.get(sessionId)?.(null);
  await runOnceAtATime(commitName(sessionId), async () => {
    try {
      const input = { sessionId, message, amend };
      const { ok, output, hash } = await server.focus.git.commit.mutate(input, longCall);
      if (!ok) return refuse(sessionId, output || "Git refused the commit.");
      forgetSentText(messageKey(sessionId), message);
      amending.change({ [sessionId]: undefined });
      const actions = hash ? [{ label: "Show commit", run: () => onOpenCommit(hash) }] : [];
      showToast(amend ? "Commit amended" : "Committed", "success", { actions });
    } catch (error) {
      refuse(sessionId, errorSentence(error));
    } finally {
      refreshChanges(sessionId);
      refreshBranch(sessionId);
    }
  });
}

export function useIsCommitting(sessionId: string): boolean {
  return useIsUnderWay(commitName(sessionId));
}

function refuse(sessionId: string, sentence: string): void {
  const show = boxes.get(sessionId);
  if (show) show(sentence);
  else showToast(`Commit failed: ${sentence}`, "error", { sticky: true, key: commitName(sessionId) });
}

export async function draftMessage(sessionId: string): Promise<void> {
  const textKey = messageKey(sessionId);
  const atClick = unsentText(textKey);
  const draft = await askForDraft(`draft ${sessionId}`, "a message", () =>
    server.focus.git.draftMessage.mutate({ sessionId }, longCall),
  );
  if (draft?.text) keepUnsentText(textKey, withDraft(unsentText(textKey), atClick, draft.text));
}

export function useIsDrafting(sessionId: string): boolean {
  return useIsUnderWay(`draft ${sessionId}`);
}
