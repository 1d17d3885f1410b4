import type { OpenTime, TimedCard, TimedSession } from "./use-timed-card.js";

export interface TimeLogResult {
  /** Completing the card also completes its Teamwork task. */
  markTwComplete: boolean;
  /** Settles when the time is written, or was refused. */
  work: Promise<unknown>;
}

/** What a form for a card's time tells. */
export interface TimeLogAnswers {
  /** The card is done already, and nothing else is to be decided. */
  isAfterwards?: boolean;
  onSubmitted: (result: TimeLogResult) => void;
  onSkipped: () => void;
  onCancel: () => void;
}

export interface LogTimeDialogProps extends TimeLogAnswers {
  slug: string;
  cardId: string;
}

/** What the form of each tracker gets. */
export interface TrackerFormProps extends TimeLogAnswers {
  slug: string;
  card: TimedCard;
  session: TimedSession | undefined;
  time: OpenTime;
}
