import { showToast } from "../kit/toast-store.js";
import { untilNextPress } from "../kit/until-next-press.js";

/**
 * For what takes a while to make. Call it when beginning, and what it gives with the way to the result: whoever still
 * waits is led there, and whoever has gone on with something else is offered it.
 */
export function openWhenMade(doneText: string): (open: () => void) => void {
  const isWaiting = untilNextPress();
  return (open) => {
    if (isWaiting()) open();
    else showToast(doneText, "success", { sticky: true, actions: [{ label: "Open it", run: open }] });
  };
}
