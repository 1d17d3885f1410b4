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
