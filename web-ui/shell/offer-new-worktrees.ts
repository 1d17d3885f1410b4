import { confirmDialog } from "../kit/dialog-queue.js";
import { errorSentence } from "../kit/error-sentence.js";
import { refusalCause } from "../kit/refusal-cause.js";
import { server } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { runOnceAtATime } from "./under-way.js";

/**
 * Call this for each failed change. If it failed because the worktrees folder is missing, asks the user whether they
 * have deleted the folder, because usually its disk just isn't connected. If they have, the cards can start over from
 * their branches.
 */
export async function offerNewWorktrees(error: unknown): Promise<void> {
  const folder = refusalCause(error, "WORKTREES_AWAY")?.folder;
  if (typeof folder !== "string") return;
  // Ask only once, even if several cards fail, because the answer applies to all of them.
  await runOnceAtATime("ask for new worktrees", async () => {
    const isDeleted = await confirmDialog(
      `${folder} is not the folder with your tasks' copies of the code. If that folder is on another disk, connect the ` +
        "disk, and all work is there again. If it was deleted, the tasks can start over from their branches. Changes " +
        "that were not committed are lost then.",
      {
        title: "The worktrees are not connected",
        confirmLabel: "Start over from the branches",
        danger: true,
      },
    );
    if (!isDeleted) return;
    try {
      await server.session.beginWorktreesAgain.mutate({ folder });
      showToast("The tasks can start over from their branches. Press the button again.", "success");
    } catch (failure) {
      showToast(errorSentence(failure), "error");
    }
  });
}
