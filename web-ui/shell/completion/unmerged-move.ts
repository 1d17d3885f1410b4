import type { UnmergedWork } from "../../../common/completion/results.js";
import { showToast } from "../../kit/toast-store.js";
import { unmergedName } from "./completing.js";

/**
 * Notifies the user if a card was moved to Done although its work isn't merged, or may not be, because the card looks
 * like a completed one. `complete` runs if they press "Complete". Returns false if there is nothing to report.
 */
export function reportUnmergedMove(
  { unmergedBranch, isMergeUnknown }: UnmergedWork,
  cardId: string,
  title: string | undefined,
  complete: () => unknown,
): boolean {
  const text = unmergedBranch
    ? `Moved to Done without merging. Its work is on ${unmergedBranch}.`
    : isMergeUnknown && "Moved to Done. Plenara could not check whether its work was merged.";
  if (!text) return false;
  showToast(text, "warn", {
    sticky: true,
    key: unmergedName(cardId),
    about: title,
    actions: [{ label: "Complete", run: complete }],
  });
  return true;
}
