import type { UnmergedWork } from "../../../common/completion/results.js";
import { showToast } from "../../kit/toast-store.js";
import { unmergedName } from "./completing.js";

/**
 * A card that was only moved to Done looks like a completed one. `complete` does what the user may have meant. False when
 * there is nothing to tell.
 */
export function tellUnmergedMove(
  { unmergedBranch, isMergeUnknown }: UnmergedWork,
  cardId: string,
  title: string | undefined,
  complete: () => unknown,
): boolean {
  const text = unmergedBranch
    ? `Moved to Done without merging. Its work is on ${unmergedBranch}.`
    : isMergeUnknown && "Moved to Done. Whether its work was merged could not be looked up.";
  if (!text) return false;
  showToast(text, "warn", {
    sticky: true,
    key: unmergedName(cardId),
    about: title,
    actions: [{ label: "Complete", run: complete }],
  });
  return true;
}
