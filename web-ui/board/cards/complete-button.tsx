import { Button } from "../../kit/button.js";
import { Spinner } from "../../kit/loading.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { completeCard } from "../../shell/completion/complete-card.js";
import { useIsCompleting } from "../../shell/completion/completing.js";
import { useBoard } from "../board-context.js";

export function CompleteButton({ card }: { card: ListedCard }) {
  const { slug } = useBoard();
  const isCompleting = useIsCompleting(card.id);
  return (
    <Button
      type="button"
      variant="done"
      // Don't fill the button. Filled buttons on several cards would draw attention away from the titles, and tempt
      // users to merge work that nobody has checked.
      isQuiet
      size="sm"
      // Don't disable the button, because it would lose the focus. When this card is gone, the next card gets the
      // focus.
      isBusy={isCompleting}
      onClick={(event) => {
        event.stopPropagation();
        void completeCard(slug, card.id, { card });
      }}
    >
      {/* Only hide the label, so that the button keeps its width. Otherwise the time beside it would wrap to a new line and push the cards below down. */}
      {isCompleting && <Spinner className="absolute" />}
      <span className={isCompleting ? "opacity-0" : undefined}>Complete</span>
    </Button>
  );
}
