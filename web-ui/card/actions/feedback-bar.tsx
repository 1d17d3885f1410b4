/*
 * Connects the bar on a client's feedback card to the server. Applying first fetches a prompt and
 * the comment threads for the feedback, then starts or resumes an agent on the design's card and
 * goes there. Resolving stays on the feedback card and reloads the lists that show it.
 */
import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { resumeCard, useIsResuming } from "../../shell/cards/resume-card.js";
import { startCard, useIsStarting } from "../../shell/cards/start-card.js";
import { pageCache } from "../../shell/page-cache.js";
import { FeedbackCardBar } from "../card-sections.js";
import type { OpenCard } from "../use-open-card.js";

interface FeedbackBarProps {
  open: OpenCard;
  designCardId: string;
  onSelectTask: (cardId: string) => void;
}

/** Lets the user have an agent apply a client's feedback to the design, or mark the feedback as resolved. */
export function FeedbackBar({ open: { slug, cardId }, designCardId, onSelectTask }: FeedbackBarProps) {
  // Covers the time in which the prompt is fetched, before the start or resume itself counts as
  // running.
  const [isPreparing, setPreparing] = useState(false);
  // Both hooks ask about the design's card, because the agent runs there and not on the feedback
  // card.
  const isStarting = useIsStarting(designCardId);
  const isResuming = useIsResuming(designCardId);
  const resolve = useAction(rpc.board.resolveFeedbackCard, {
    trpc: longCall,
    // The card can be resolved while the client's request remains open. That is shown as an error
    // so that it isn't taken for a full success.
    onDone({ openRequest }) {
      if (openRequest) {
        showToast(`Resolved here, but the client's request is still open: ${openRequest}`, "error");
      } else showToast("Resolved.", "success");
      void pageCache.review.invalidate();
      // Also read the columns again, because resolving the first card creates the column "Resolved".
      return Promise.all([pageCache.board.getColumns.invalidate({ slug }), refreshCards()]);
    },
  });
  const isShown = useIsShown();

  const apply = async (mode: "fresh" | "resume") => {
    setPreparing(true);
    try {
      // Takes the feedback card's id. The design card's id in the answer shadows the prop and is
      // the one used from here on.
      const prepared = await server.session.prepareRevision.query({ slug, feedbackCardId: cardId });
      const { designCardId, revisionPrompt, threadIds } = prepared;
      const revision = { threadIds };
      const isAtWork = await (mode === "fresh"
        ? startCard({ slug, cardId: designCardId, promptOverride: revisionPrompt, revision })
        : resumeCard(slug, designCardId, revisionPrompt, revision));
      // Opens the design's card only if the agent is at work and this bar is still shown, so a
      // user who has gone elsewhere isn't pulled away.
      if (isAtWork && isShown()) onSelectTask(designCardId);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Also reached after a failure, because the catch above doesn't rethrow. Otherwise both apply
    // buttons would stay busy.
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
