import { useState } from "react";
import { Button } from "../../kit/button.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { newestCards, SHOWN_DONE_CARDS } from "../board-rules.js";
import type { FactsOf } from "../card-facts.js";
import { DoneCard } from "../cards/done-card.js";

/** Shows the newest cards, and the others on demand. */
export function DoneCards({ cards, factsOf }: { cards: readonly ListedCard[]; factsOf: FactsOf }) {
  const [isExpanded, setExpanded] = useState(false);
  const hidden = cards.length - SHOWN_DONE_CARDS;
  const shown = hidden > 0 && !isExpanded ? newestCards(cards) : cards;
  return (
    <>
      {shown.map((card) => {
        const { notice, session } = factsOf(card);
        return (
          // A done card can't be dragged. It is still a `DragItem`, so that a card that was moved here with the
          // keyboard keeps the focus.
          <DragItem key={card.id} id={card.id} label={card.title} disabled data-card={card.id}>
            <DoneCard card={card} notice={notice} isRunning={session?.state === "running"} />
          </DragItem>
        );
      })}
      {hidden > 0 && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="self-center"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? "Show fewer" : `Show older (${hidden})`}
        </Button>
      )}
    </>
  );
}
