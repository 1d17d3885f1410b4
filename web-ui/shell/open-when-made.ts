import { showToast } from "../kit/toast-store.js";
import { untilNextPress } from "../kit/until-next-press.js";

/**
 * For results that take a while to create. Call this at the start, and call the returned function with a way to open
 * the result. If the user is still waiting, the result opens at once. If they are busy with something else, a notice
 * offers to open it.
 */
export function openWhenMade(doneText: string): (open: () => void) => void {
  const isWaiting = untilNextPress();
  return (open) => {
    if (isWaiting()) open();
    else showToast(doneText, "success", { sticky: true, actions: [{ label: "Open it", run: open }] });
  };
}
