/*
 * Counts the worktrees and task branches on disk and offers to delete the branches that no
 * workspace holds. The scan fills the view and supplies the number for the confirmation; the
 * removal then reports what it deleted or skipped, and a new scan refreshes the counts. Only
 * branches are deleted from here, so the number of worktrees is just information.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { CleanUpOutcome } from "./brain-conflict-cleanup.js";

/** Lets the user delete the branches of cards that no longer have a worktree. Branches with unmerged work stay. */
export function StaleWorktrees() {
  // Runs on each mount in spite of the infinite stale time, and otherwise only when `refetch` is
  // called by the Rescan button or after a removal. Returning to the window doesn't start this
  // long call again.
  const scan = rpc.project.scanStaleGit.useQuery(undefined, {
    trpc: longCall,
    refetchOnMount: "always",
    refetchOnWindowFocus: false,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const [outcome, setOutcome] = useState<{ text: string; isFailure: boolean } | null>(null);
  const removal = useAction(rpc.project.reclaimStaleBranches, {
    trpc: longCall,
    // Kept or unchecked branches don't make the outcome a failure. They are expected results,
    // which `reclaimedText` puts into words; only a call that fails as a whole is shown as an
    // error.
    onDone(result) {
      setOutcome({ text: reclaimedText(result), isFailure: false });
      return scan.refetch();
    },
    onFailed: (error) => setOutcome({ text: errorSentence(error), isFailure: true }),
  });
  // Scanning and removing exclude each other, because both buttons are disabled while either one
  // runs.
  const isBusy = scan.isFetching || removal.isBusy;
  // The count is used only in the question. The removal is called without arguments, so the server
  // decides which branches go, and its answer can name fewer than the user confirmed.
  const remove = async (count: number) => {
    const question = `Delete ${counted(count, "branch", "branches")} that no workspace is using? Any branch holding work that was never merged is refused automatically and kept.`;
    if (!(await confirmDialog(question, { title: "Delete branches", confirmLabel: "Delete", danger: true })))
      return;
    // Comes after the confirmation, so a cancelled dialog doesn't wipe the result of an earlier
    // removal.
    setOutcome(null);
    removal.run();
  };
  return (
    <SettingsSection
      title="Stale worktrees and branches"
      hint="Each task runs in its own workspace on a branch of the same name. Both are meant to disappear when the task completes. Worktrees holding uncommitted work of yours are always kept."
    >
      <ReadState query={scan} waiting="Scanning…">
        {({ worktrees, taskBranches, orphanBranches, unread }) => (
          <div className="flex flex-col items-start gap-3">
            <div>
              <p>{`${worktrees.toLocaleString()} ${worktrees === 1 ? "worktree" : "worktrees"} on disk`}</p>
              <p>{`${taskBranches.toLocaleString()} task ${taskBranches === 1 ? "branch" : "branches"}, ${orphanBranches.toLocaleString()} with no workspace left holding them.`}</p>
              <Failure>{unread.length > 0 ? unreadText(unread) : null}</Failure>
            </div>
            <div className="flex flex-wrap gap-2">
              <Button type="button" size="sm" disabled={isBusy} onClick={() => void scan.refetch()}>
                {scan.isFetching ? "Scanning…" : "Rescan"}
              </Button>
              <Button
                type="button"
                size="sm"
                disabled={isBusy || orphanBranches === 0}
                onClick={() => void remove(orphanBranches)}
              >
                {removal.isBusy ? "Removing…" : "Remove unused branches"}
              </Button>
            </div>
          </div>
        )}
      </ReadState>
      <CleanUpOutcome outcome={outcome} />
    </SettingsSection>
  );
}

/**
 * Builds the message from one fixed sentence and up to three optional ones. A condition that
 * doesn't hold leaves `false` in the array, and the filter drops it before joining, so no double
 * spaces appear. With `keptUnmerged` at 3 and both lists empty, the sentence about the deleted
 * branches is followed by "3 kept: they hold unmerged work."
 */
function reclaimedText(result: RpcOutputs["project"]["reclaimStaleBranches"]): string {
  const { deleted, keptUnmerged, notAllowed, unread } = result;
  const sentences = [
    `Deleted ${counted(deleted, "branch", "branches")}.`,
    keptUnmerged > 0 && `${keptUnmerged} kept: they hold unmerged work.`,
    notAllowed.length > 0 &&
      `Not checked, because their folders are not allowed to run their programs: ${notAllowed.join(", ")}.`,
    unread.length > 0 && unreadText(unread),
  ];
  return sentences.filter(Boolean).join(" ");
}

/**
 * Used for the scan as well as for the removal. Callers must check that the list isn't empty,
 * because the sentence would otherwise end without a name.
 */
function unreadText(projects: readonly string[]): string {
  return `Not checked, because git could not read them: ${projects.join(", ")}.`;
}
