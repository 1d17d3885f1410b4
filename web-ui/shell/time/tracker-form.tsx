import type { ComponentType } from "react";
import type { TimeDestination } from "../../../common/time/trackers.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { pageCache } from "../page-cache.js";
import { ClockifyLogTimeDialog } from "./clockify-form.js";
import { MarrowbyLogTimeDialog } from "./marrowby-form.js";
import { TeamworkLogTimeDialog } from "./teamwork-form.js";
import type { LogTimeDialogProps, TrackerFormProps } from "./types.js";
import { useTimedCard } from "./use-timed-card.js";

const FORMS: Record<TimeDestination, ComponentType<TrackerFormProps>> = {
  teamwork: TeamworkLogTimeDialog,
  clockify: ClockifyLogTimeDialog,
  marrowby: MarrowbyLogTimeDialog,
};

/** Asks for a card's time, in the form of the tracker that it is logged to. */
export function TrackerForm({ slug, cardId, ...given }: LogTimeDialogProps) {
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
  // Wait for the session too, because the forms take their first values from it.
  if (!card || !time || !hasSessions || destination === undefined) return null;
  // If no tracker is chosen, the user can still log to a Teamwork project.
  const Form = destination ? FORMS[destination] : TeamworkLogTimeDialog;
  return <Form slug={slug} card={card} session={session} time={time} {...answers} />;
}

/**
 * Stores that the user doesn't want to log the card's time. If this fails, the card keeps saying that its time wasn't
 * logged.
 */
async function giveTimeUp(slug: string, cardId: string): Promise<void> {
  await server.time.giveUp.mutate({ slug, cardId }).catch(() => undefined);
  void pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
}
