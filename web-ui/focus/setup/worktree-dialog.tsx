/*
 * Asks for a name and a base branch, and creates a git worktree for the session. The order
 * matters: the typed setup is stored first, then the server creates the worktree, then the cached
 * session and git data are invalidated, and finally `onMoved` gets the result. If storing or
 * creating fails, the dialog stays open with the message and the user can try again.
 */
import { useState } from "react";
import { MAX_WORKTREE_NAME } from "../../../common/field-limits.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { storeSetup } from "../session/setup-changes.js";

interface WorktreeDialogProps {
  session: FocusSession;
  /** The current branch. Null on a detached HEAD. */
  branch: string | null;
  onClose: () => void;
  /**
   * Called instead of `onClose` after a success, so the caller has to close the dialog here too.
   */
  onMoved: (worktree: RpcOutputs["focus"]["createWorktree"]) => void;
}

export function WorktreeDialog({ session, branch, onClose, onMoved }: WorktreeDialogProps) {
  const { id: sessionId } = session;
  const [name, setName] = useState(session.name);
  // Null until the user picks a branch. Until then, `base` follows the first name, even if the
  // branches only arrive later.
  const [chosen, choose] = useState<string | null>(null);
  const [isCreating, setCreating] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const branches = rpc.focus.git.branches.useQuery({ sessionId }).data ?? [];
  // The current branch comes first and is therefore the default. The set drops its second
  // occurrence: "main" with the branches "dev" and "main" gives "main", "dev". On a detached HEAD,
  // the first listed branch is the default, and `base` is undefined until the list arrives.
  const names = [...new Set([...(branch ? [branch] : []), ...branches.map((one) => one.name)])];
  const base = chosen ?? names[0];
  const mayCreate = !isCreating && name.trim() !== "" && base !== undefined;

  // Checks `mayCreate` itself, because Enter in the name field calls it without passing the
  // disabled button.
  const create = async () => {
    // Don't ask about unsaved files, because they stay open in the new folder.
    if (!mayCreate) return;
    setFailure(null);
    setCreating(true);
    try {
      // The request below carries no setup, only the session's id, the name and the base. If
      // storing fails, no worktree is requested.
      await storeSetup(sessionId);
      const worktree = await server.focus.createWorktree.mutate(
        { sessionId, name: name.trim(), base },
        longCall,
      );
      showToast(`Working in ${worktree.path} on ${worktree.branch}`, "success");
      // Not awaited, so the dialog doesn't stay busy until the data is loaded again.
      void pageCache.focus.get.invalidate({ sessionId });
      void pageCache.focus.git.invalidate();
      onMoved(worktree);
    } catch (error) {
      setFailure(errorSentence(error));
    }
    // Reached after a failure too, because the catch block doesn't throw again.
    setCreating(false);
  };
  return (
    <Modal
      open
      size="sm"
      title="Work in a new worktree"
      isBusy={isCreating}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={isCreating} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="primary" disabled={!mayCreate} onClick={() => void create()}>
            {isCreating ? "Creating…" : "Create and switch"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <p className="text-muted">
          Claude works on a branch of its own in a folder of its own, beside the board's worktrees. This
          checkout stays as you left it. The session's folder switches to the new worktree.
        </p>
        <Field label="Name" hint="Becomes the branch focus/<name> and the folder's name.">
          <Input
            autoFocus
            value={name}
            placeholder="cart-fix"
            maxLength={MAX_WORKTREE_NAME}
            onFocus={(event) => name === session.name && event.target.select()}
            onChange={(event) => setName(event.target.value)}
            onKeyDown={(event) => {
              // While an input method is composing, Enter confirms the composed characters and
              // must not create the worktree.
              if (event.key === "Enter" && !event.nativeEvent.isComposing) void create();
            }}
          />
        </Field>
        <Field label="From branch">
          <Select value={base ?? ""} onChange={({ target }) => choose(target.value)}>
            {optionsOf(names.map((value) => ({ value, label: value })))}
          </Select>
        </Field>
        {failure && (
          <pre
            role="alert"
            className="max-h-40 overflow-auto rounded-control bg-surface-2 p-2.5 font-mono text-label whitespace-pre-wrap text-blocked wrap-anywhere"
          >
            {failure}
          </pre>
        )}
      </div>
    </Modal>
  );
}
