import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { runOnceAtATime, useIsUnderWay } from "../under-way.js";
import { type PublishedDesign, publishDesign, publishName } from "./publish-design.js";
import { publishDrafts, typedAccess } from "./publish-drafts.js";
import type { PublishRequest } from "./publish-request.js";
import { useRepoBlockedGate } from "./use-repo-blocked-gate.js";

interface PublishReports {
  onBegin: () => void | Promise<void>;
  onPublished: (published: PublishedDesign) => void;
  /** Only called while the screen is open, and for failures that the dialog doesn't show itself. */
  onFailed: (sentence: string, error: unknown) => void;
}

export type PublishDialogState = ReturnType<typeof usePublishDialog>;

/**
 * Returns the state of the dialog that publishes a card's design. If the user leaves the screen, publishing continues,
 * and a notice shows the result.
 */
export function usePublishDialog(card: { slug: string; cardId: string }, reports: PublishReports) {
  const [isDialogOpen, setDialogOpen] = useState(false);
  const gate = useRepoBlockedGate();
  const isShown = useIsShown();
  const name = publishName(card.cardId);

  const takeFailure = (error: unknown) => {
    const sentence = errorSentence(error, "Publish failed");
    if (!isShown()) showToast(`Publish failed: ${sentence}`, "error", { sticky: true, key: name });
    else if (!gate.onPublishError(error)) reports.onFailed(sentence, error);
    if (!gate.shouldKeepDialogOpen(error)) setDialogOpen(false);
  };
  /**
   * Publishes the design, and forgets what the user typed for it. If that fails, the texts stay for the next attempt.
   */
  const publishTyped = async (request: PublishRequest) => {
    const publishing = publishDesign(card, request);
    await publishDrafts.entryOf(card.cardId).save(() => publishing);
    const published = await publishing;
    if (!published.isPasswordLost) typedAccess.delete(card.cardId);
    return published;
  };
  const publish = async (request: PublishRequest) => {
    await reports.onBegin();
    try {
      const published = await publishTyped(request);
      gate.onPublishSuccess();
      setDialogOpen(false);
      if (!isShown()) showToast(`Published: ${published.url}`, "success");
      reports.onPublished(published);
    } catch (error) {
      takeFailure(error);
    }
  };
  return {
    gate,
    isDialogOpen,
    isPublishing: useIsUnderWay(name),
    openDialog: () => setDialogOpen(true),
    closeDialog: () => {
      setDialogOpen(false);
      gate.onDialogDismiss();
    },
    publish: (request: PublishRequest) => void runOnceAtATime(name, () => publish(request)),
  };
}
