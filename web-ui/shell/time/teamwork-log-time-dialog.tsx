import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { ClockifyLogTimeDialog } from "./clockify-form.js";
import { MarrowbyLogTimeDialog } from "./marrowby-form.js";
import { TeamworkForm } from "./teamwork-form.js";
import type { TimeLogAnswers } from "./types.js";
import { useTimedCard } from "./use-timed-card.js";

export interface TeamworkLogTimeDialogProps extends TimeLogAnswers {
  slug: string;
  cardId: string;
}

/** Asks for a card's time, in the form of the tracker that it goes to. */
export function TeamworkLogTimeDialog({ slug, cardId, ...answers }: TeamworkLogTimeDialogProps) {
  const { card, session, hasSessions, destination, failure } = useTimedCard(slug, cardId);
  if (failure) {
    return (
      <Modal open size="sm" title="Log time" onClose={answers.onCancel}>
        <Failure>{errorSentence(failure)}</Failure>
      </Modal>
    );
  }
  if (!card || destination === undefined) return null;
  if (destination === "clockify") return <ClockifyLogTimeDialog cardTitle={card.title} {...answers} />;
  // What the forms begin with is the session's.
  if (!hasSessions) return null;
  const Form = destination === "marrowby" ? MarrowbyLogTimeDialog : TeamworkForm;
  return <Form slug={slug} card={card} session={session} {...answers} />;
}
