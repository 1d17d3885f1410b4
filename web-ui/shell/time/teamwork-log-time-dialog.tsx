import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";
import { ClockifyLogTimeDialog } from "./clockify-form.js";
import { MarrowbyLogTimeDialog } from "./marrowby-form.js";
import { TeamworkForm } from "./teamwork-form.js";
import type { TimeLogAnswers } from "./types.js";
import { useTimedCard } from "./use-timed-card.js";

export interface TeamworkLogTimeDialogProps extends TimeLogAnswers {
  slug: string;
  cardId: string;
}

/** Asks for a card's time, in the form of the tracker that it is logged to. */
export function TeamworkLogTimeDialog({ slug, cardId, ...given }: TeamworkLogTimeDialogProps) {
  const { card, session, time, hasSessions, destination, failure } = useTimedCard(slug, cardId);
  const answers = {
    ...given,
    onSkipped() {
      void giveTimeUp(slug, cardId);
      given.onSkipped();
    },
  };
  if (failure) {
    return (
      <Modal open size="sm" title="Log time" onClose={given.onCancel}>
        <Failure>{errorSentence(failure)}</Failure>
      </Modal>
    );
  }
  if (!card || !time || destination === undefined) return null;
  if (destination === "clockify") {
    return <ClockifyLogTimeDialog slug={slug} card={card} time={time} {...answers} />;
  }
  // The other forms start with values of the session.
  if (!hasSessions) return null;
  const Form = destination === "marrowby" ? MarrowbyLogTimeDialog : TeamworkForm;
  return <Form slug={slug} card={card} session={session} time={time} {...answers} />;
}

/** If this fails, the card keeps saying that its time wasn't logged. */
async function giveTimeUp(slug: string, cardId: string): Promise<void> {
  await server.time.giveUp.mutate({ slug, cardId }).catch(() => undefined);
  void pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
}
