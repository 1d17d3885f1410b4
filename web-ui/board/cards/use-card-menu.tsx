import type { MenuItem } from "../../kit/dropdown-menu.js";
import { trashCards } from "../../shell/cards/move-card.js";
import { startCard } from "../../shell/cards/start-card.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { dialogOnDemand } from "../../shell/on-demand.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { useBoard } from "../board-context.js";

const BlockingCardPicker = dialogOnDemand(() =>
  import("../../shell/cards/blocking-card-picker.js").then((file) => file.BlockingCardPicker),
);

interface Situation {
  /** Whether a session in Focus works on the card. Only Focus may change the card then. */
  isReadOnly: boolean;
  /** Whether there is already work on the card. The menu then doesn't offer to start it. */
  isTakenUp: boolean;
}

export function useCardMenu(card: ListedCard, { isReadOnly, isTakenUp }: Situation): MenuItem[] {
  const { slug, hasFiles } = useBoard();
  if (isReadOnly) return [];
  const start = { label: "Start Task", onSelect: () => void startCard({ slug, cardId: card.id }) };
  return [
    ...(isTakenUp || !hasFiles ? [] : [start]),
    { label: "Set as blocked by…", onSelect: () => void askForBlocker(slug, card.id) },
    { label: "Move to Trash", danger: true, onSelect: () => void trashCards(slug, [card]) },
  ];
}

/** Opens the dialog outside of the card, because a poll may remove the card in the meantime. */
function askForBlocker(slug: string, cardId: string): Promise<void> {
  return askInDialog<void>((close) => (
    <BlockingCardPicker slug={slug} cardId={cardId} onClose={() => close()} />
  ));
}
