import { useEffect } from "react";

export interface TimeLogResult {
  /** Completing the card also completes its Teamwork task. */
  markTwComplete: boolean;
  /** Settles when the time is written, or was refused. */
  work: Promise<unknown>;
}

export interface TeamworkLogTimeDialogProps {
  slug: string;
  cardId: string;
  onSubmitted: (result: TimeLogResult) => void;
  onSkipped: () => void;
  onCancel: () => void;
}

/** Asks for a card's time and writes it to its time tracker. As long as none can be connected, there is nothing to ask. */
export function TeamworkLogTimeDialog({ onSkipped }: TeamworkLogTimeDialogProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it answers once, as a person does.
  useEffect(onSkipped, []);
  return null;
}
