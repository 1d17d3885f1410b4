import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { resumeCard, useIsResuming } from "../../shell/cards/resume-card.js";
import { startCard, useIsStarting } from "../../shell/cards/start-card.js";
import { FeedbackCardBar } from "../card-places.js";
import type { OpenCard } from "../use-open-card.js";

interface FeedbackBarProps {
  open: OpenCard;
  designCardId: string;
  onSelectTask: (cardId: string) => void;
}

/** Turns a client's feedback into work on the design that it is about. */
export function FeedbackBar({ open: { slug, cardId }, designCardId, onSelectTask }: FeedbackBarProps) {
  const [isPreparing, setPreparing] = useState(false);
  const isStarting = useIsStarting(designCardId);
  const isResuming = useIsResuming(designCardId);
  const resolve = useAction(rpc.board.resolveFeedbackCard, { onDone: refreshCards });
  const isShown = useIsShown();

  const apply = async (mode: "fresh" | "resume") => {
    setPreparing(true);
    try {
      const revision = await server.session.prepareRevision.query({ slug, feedbackCardId: cardId });
      const isAtWork = await (mode === "fresh"
        ? startCard({ slug, cardId: revision.designCardId, promptOverride: revision.revisionPrompt })
        : resumeCard(slug, revision.designCardId, revision.revisionPrompt));
      if (isAtWork && isShown()) onSelectTask(revision.designCardId);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    setPreparing(false);
  };
  return (
    <FeedbackCardBar
      designCardId={designCardId}
      applying={isPreparing || isStarting}
      resuming={isPreparing || isResuming}
      resolving={resolve.isBusy}
      onApply={(mode) => void apply(mode)}
      onResolve={() => resolve.run({ slug, cardId })}
    />
  );
}
