import { showToast } from "../../kit/toast-store.js";
import type { MoveAnswer } from "../cards/move-card.js";

/** A card that was only moved to Done looks like a completed one. `complete` does what the user may have meant. */
export function tellUnmergedMove(
  { unmergedBranch }: MoveAnswer,
  title: string | undefined,
  complete: () => unknown,
): void {
  if (!unmergedBranch) return;
  showToast(`Moved to Done without merging. Its work is on ${unmergedBranch}.`, "warn", {
    sticky: true,
    about: title,
    actions: [{ label: "Complete", run: complete }],
  });
}
