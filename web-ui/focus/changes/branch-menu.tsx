/*
 * Shows the current branch as a menu for creating, deleting and switching branches in the folder
 * of a session. The menu is built from the branches that the server lists, and each entry calls
 * one of the functions below, which ask the user what they need and then have the server run git.
 * Switching and deleting go through `runStepOnce`, while creating runs inside its prompt.
 */
import { MAX_BRANCH_NAME } from "../../../common/field-limits.js";
import { Button } from "../../kit/button.js";
import { confirmDialog, promptDialog } from "../../kit/dialog-queue.js";
import { DropdownMenu, type MenuItem } from "../../kit/dropdown-menu.js";
import { Icon } from "../../kit/icon.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import { DeleteBranchDialog } from "./delete-branch-dialog.js";
import { refreshBranch, refreshChanges, runStepOnce } from "./git-steps.js";

interface BranchMenuProps {
  sessionId: string;
  branch: string | null;
  detached: boolean;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /** Returns the files with unsaved edits. The user must save or close them before switching to another branch. */
  unsavedPaths: () => readonly string[];
}

export function BranchMenu({ sessionId, branch, detached, locked, unsavedPaths }: BranchMenuProps) {
  // Stays above the early return for `locked`, because React needs the same hooks on each render.
  // Until the list has loaded, the menu offers only a new branch.
  const { data = [] } = rpc.focus.git.branches.useQuery({ sessionId });
  // The current branch is left out, since git refuses to delete it and switching to it would do
  // nothing.
  const others = data.filter(({ current }) => !current).map(({ name }) => name);
  const trigger = (
    <>
      <Icon name="branch" />
      <span className="min-w-0 truncate">{detached ? "detached" : (branch ?? "no branch")}</span>
    </>
  );
  if (locked) {
    return (
      <Button type="button" size="sm" obstacle="Claude is working" className="min-w-0 shrink!">
        {trigger}
      </Button>
    );
  }
  const items: MenuItem[] = [
    { label: "New branch…", onSelect: () => void createBranch(sessionId) },
    ...(others.length > 0
      ? [{ label: "Delete a branch…", onSelect: () => void deleteBranch(sessionId, others) }]
      : []),
    ...others.map((name) => ({
      label: `Switch to ${name}`,
      // The unsaved files are read on the click, not while rendering, so that edits made since the
      // last render count.
      onSelect: () => void switchBranch(sessionId, name, unsavedPaths()),
    })),
  ];
  return (
    <DropdownMenu
      trigger={trigger}
      items={items}
      triggerTitle="Branches"
      triggerClassName="min-w-0 shrink!"
    />
  );
}

async function createBranch(sessionId: string): Promise<void> {
  await promptDialog("Name for the new branch. It starts from the current commit and becomes current.", {
    title: "New branch",
    confirmLabel: "Create",
    placeholder: "feature/my-change",
    maxLength: MAX_BRANCH_NAME,
    async tryAnswer(name) {
      // A refusal by git arrives as `ok: false` rather than as an exception, so it is turned into
      // one here, with git's output as the message if there is any.
      const { ok, output } = await server.focus.git.createBranch.mutate({ sessionId, name }, longCall);
      if (!ok) throw new Error(output || "Git refused.");
    },
  });
  // The result of the prompt isn't looked at, so both refreshes run whenever it resolves, even if
  // no branch was made.
  refreshChanges(sessionId);
  refreshBranch(sessionId);
}

async function switchBranch(sessionId: string, name: string, unsaved: readonly string[]): Promise<void> {
  // Nothing is sent to the server while files are unsaved. For `a.ts` and `b.ts`, the notice reads
  // "Save or close a.ts, b.ts before switching branches."
  if (unsaved.length > 0) {
    showToast(`Save or close ${unsaved.join(", ")} before switching branches.`, "error");
    return;
  }
  const change = () => server.focus.git.switch.mutate({ sessionId, name }, longCall);
  await runStepOnce(sessionId, `Switching to ${name}`, change);
  refreshBranch(sessionId);
}

async function deleteBranch(sessionId: string, branches: readonly string[]): Promise<void> {
  const name = await askInDialog<string | null>((answer) => (
    <DeleteBranchDialog branches={branches} onClose={() => answer(null)} onDelete={answer} />
  ));
  if (name === null) return;
  // Runs up to twice: first without force, so that git can refuse, and with force only after the
  // user has confirmed the loss.
  const remove = (force: boolean) =>
    runStepOnce(sessionId, "Deleting the branch", () =>
      server.focus.git.deleteBranch.mutate({ sessionId, name, force }, longCall),
    );
  const answer = await remove(false);
  // Ends here if the branch was deleted, if the step gave no answer, or if it failed for another
  // reason. Only unmerged commits lead to the second question.
  if (!answer?.unmerged) return;
  const isSure = await confirmDialog(
    `${name} has commits that are on no other branch. Deleting it anyway loses them unless you know their ids.`,
    { title: "Delete unmerged branch", confirmLabel: "Delete anyway", danger: true },
  );
  if (isSure) await remove(true);
}
