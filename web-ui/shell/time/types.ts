import type { OpenTime, TimedCard, TimedSession } from "./use-timed-card.js";

export interface TimeLogResult {
  /** Whether completing the card also completes its Teamwork task. */
  markTwComplete: boolean;
  /** Settles once the time was logged or refused. */
  work: Promise<unknown>;
}

/** What every form for a card's time gets. */
export interface TimeLogAnswers {
  /** Whether the card is already done, so that there is nothing else to decide. */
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
