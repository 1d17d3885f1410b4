import { showToast } from "../../kit/toast-store.js";
import type { MoveAnswer } from "../cards/move-card.js";
import { unmergedName } from "./completing.js";

/** A card that was only moved to Done looks like a completed one. `complete` does what the user may have meant. */
export function tellUnmergedMove(
  { unmergedBranch }: MoveAnswer,
  cardId: string,
  title: string | undefined,
  complete: () => unknown,
): void {
  if (!unmergedBranch) return;
  showToast(`Moved to Done without merging. Its work is on ${unmergedBranch}.`, "warn", {
    sticky: true,
    key: unmergedName(cardId),
    about: title,
    actions: [{ label: "Complete", run: complete }],
  });
}
