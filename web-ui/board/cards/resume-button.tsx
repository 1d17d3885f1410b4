import { Button } from "../../kit/button.js";
import { resumeCard, useIsResuming } from "../../shell/cards/resume-card.js";
import { useBoard } from "../board-context.js";

/** Shown next to "Complete" on a card whose agent has failed, because "Complete" would merge unfinished work. */
export function ResumeButton({ cardId }: { cardId: string }) {
  const { slug } = useBoard();
  const isResuming = useIsResuming(cardId);
  return (
    <Button
      type="button"
      size="sm"
      disabled={isResuming}
      onClick={(event) => {
        event.stopPropagation();
        void resumeCard(slug, cardId);
      }}
    >
      {isResuming ? "Resuming…" : "Resume"}
    </Button>
  );
}
