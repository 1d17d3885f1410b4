/*
 * Carries out the user's changes to Cowork items and reports how they went. Pinning, moving,
 * archiving and deleting pass a server call to changeCowork, which shows the toasts and loads the
 * lists again. Renaming goes its own way, because the prompt itself makes the server call. Opening
 * a design changes nothing and only asks the server which design belongs to the item's card.
 */
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { confirmDialog, promptDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { untilNextPress } from "../../kit/until-next-press.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { openStudioDesign } from "../../shell/window-events.js";
import { displayTitle } from "./titles.js";

/**
 * Changes Cowork's items or projects, and loads their lists again. If the change fails, tells the user why and returns
 * false.
 */
export async function changeCowork(
  change: () => Promise<unknown>,
  failureText: string,
  doneText?: string,
): Promise<boolean> {
  // Only the change is inside the try, so that an error from loading the lists afterwards isn't
  // reported as a failed change.
  try {
    await change();
  } catch (error) {
    showToast(errorSentence(error, failureText), "error");
    return false;
  }
  if (doneText) showToast(doneText, "success");
  await refreshCowork();
  return true;
}

/**
 * Sends the opposite of the state in the given item, so the result depends on what the list showed
 * and not on what the server holds by then.
 */
export function togglePin({ id, pinned }: CoworkItem): Promise<boolean> {
  return changeCowork(() => server.coworker.pinItem.mutate({ id, pinned: !pinned }), "Could not pin");
}

export async function renameItem({ id, title }: CoworkItem): Promise<void> {
  const answer = await promptDialog("Rename this item", {
    title: "Rename item",
    confirmLabel: "Rename",
    initialValue: title,
    // An unchanged name counts as accepted without a call to the server.
    tryAnswer: (name) => name === title || server.coworker.renameItem.mutate({ id, title: name }),
  });
  // A cancelled prompt or an unchanged name leaves nothing to load again.
  if (answer && answer !== title) await refreshCowork();
}

/**
 * A projectId of null leaves the item without a project.
 */
export function moveItem({ id }: CoworkItem, projectId: string | null): Promise<boolean> {
  return changeCowork(() => server.coworker.assignItem.mutate({ id, projectId }), "Could not move item");
}

export function archiveItem({ id }: CoworkItem): Promise<boolean> {
  return changeCowork(() => server.coworker.archiveItem.mutate({ id }), "Could not archive");
}

/**
 * Returns false both when the user declines and when the server call fails, so true means that the
 * item is gone.
 */
export async function deleteItem({ id, title }: CoworkItem): Promise<boolean> {
  const question =
    `Delete "${displayTitle(title)}"? This cannot be undone. ` +
    "Any board card and session it created are left alone.";
  if (!(await confirmDialog(question, { title: "Delete item", confirmLabel: "Delete", danger: true })))
    return false;
  return changeCowork(() => server.coworker.deleteItem.mutate({ id }), "Could not delete");
}

export async function openDesignInStudio({ links }: CoworkItem): Promise<void> {
  const cardId = linkedCard(links)?.cardId;
  if (!cardId) return;
  // Called before the query, because the user may do something else while it runs. The answer
  // opens the design only if isWaiting() still holds then; the toasts appear either way.
  const isWaiting = untilNextPress();
  try {
    const found = await server.studio.designIdForCard.query({ cardId });
    if (!found) {
      showToast("No design of this card is on this computer.", "error");
    } else if ("choices" in found) {
      showToast(
        `This card holds ${found.choices.length} designs; open it on the board and choose one there.`,
        "info",
      );
    } else if (isWaiting()) openStudioDesign(found.designId);
  } catch (error) {
    showToast(errorSentence(error), "error");
  }
}
