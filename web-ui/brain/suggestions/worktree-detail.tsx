/*
 * Shows what is in a worktree and offers to remove it when its changes do not matter.
 * WorktreeDetail reads the summary, decides whether removal is possible and asks for confirmation
 * before the server call. Each changed file is a row that loads its own diff when opened, so the
 * first read stays small. A successful removal is reported to the parent, while a refused one
 * reads the worktree again.
 */
import { useState } from "react";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { Patch } from "../../shell/diff/patch.js";

interface WorktreeDetailProps {
  path: string;
  /**
   * Called only after the server confirmed the removal, and not when the user cancels or the call
   * fails.
   */
  onRemoved: () => void;
}

/**
 * These three questions differ in the reason why nothing is lost. The choice in remove must match
 * the facts, because the user decides on this text.
 */
const BOOKKEEPING =
  "Remove this worktree? Its only changes are Skerrow bookkeeping, so nothing of yours is in it. The branch and its commits stay.";
const GONE = "Remove this worktree? Its folder is gone already. The branch and its commits stay.";
const CLEAN = "Remove this worktree? The tree is clean, and the branch and its commits stay.";

/** Shows a worktree that the weekly job found. The user can remove it if nothing would be lost. */
export function WorktreeDetail({ path, onRemoved }: WorktreeDetailProps) {
  const { data, error, isPending, refetch } = rpc.insights.worktreeDetail.useQuery(
    { path },
    { retry: false },
  );
  // Disables the button and changes its label while the removal runs, which prevents a second
  // request.
  const [isRemoving, setRemoving] = useState(false);
  if (isPending) return <Spinner />;
  if (!data) return <Failure>{errorSentence(error, "Could not read that path.")}</Failure>;
  const { exists, branch, cardId, changed, changedCount, recentCommits, onlySkerrowNoise, isOwnFolder } =
    data;
  // Uses changedCount and not the length of changed, because the list can be shorter than the
  // count. Three changed files that are all bookkeeping can be removed, while two with real work
  // among them cannot.
  const isRemovable = onlySkerrowNoise || changedCount === 0;
  // Confirms, removes and reports. The server can refuse in two ways, with ok set to false or with
  // a thrown error, and both end in an error toast.
  const remove = async () => {
    const options = { title: "Remove worktree", confirmLabel: "Remove worktree", danger: true };
    // A missing folder is tested first, since its contents no longer matter. CLEAN is left for an
    // existing folder without bookkeeping changes, which isRemovable limits to a count of 0.
    const question = !exists ? GONE : onlySkerrowNoise ? BOOKKEEPING : CLEAN;
    // Leaves before the busy flag is set, so a cancelled dialog changes nothing.
    if (!(await confirmDialog(question, options))) return;
    setRemoving(true);
    try {
      const { ok, message } = await server.insights.removeWorktree.mutate({ path }, longCall);
      showToast(message, ok ? "success" : "error");
      // The parent marks the suggestion as accepted and closes this detail. After a refusal the
      // worktree may differ from what is shown, so it is read again.
      if (ok) onRemoved();
      else await refetch();
    } catch (error) {
      showToast(errorSentence(error, "Could not remove the worktree"), "error");
    }
    setRemoving(false);
  };
  // Built once for both layouts below, the one for a missing folder and the one for an existing
  // worktree.
  const removal = (
    <Button
      type="button"
      size="sm"
      className="self-start"
      disabled={isRemoving}
      onClick={() => void remove()}
    >
      {isRemoving ? "Removing…" : "Remove worktree"}
    </Button>
  );
  // Handled before the normal layout. With no folder there are no files to list, and the removal
  // button is offered without the isRemovable check.
  if (!exists) {
    return (
      <div className="flex flex-col gap-3">
        <p className="text-muted wrap-anywhere">
          Nothing at {path}. git still tracks it, so a prune is all this needs.
        </p>
        {removal}
      </div>
    );
  }
  // The project's own folder gets a note in place of the removal button, whatever its changes are.
  // Other worktrees get either the button or the reason why they cannot be removed.
  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        {branch && <Badge>{branch}</Badge>}
        {cardId && <Badge>card {cardId}</Badge>}
        <span className="text-muted">{counted(changedCount, "uncommitted file")}</span>
      </div>
      {isOwnFolder && <p className="text-muted">This is the project's own folder, so it stays.</p>}
      {onlySkerrowNoise && !isOwnFolder && (
        <p>
          Every change here is Skerrow bookkeeping. None of your work is in it, so removing this worktree
          loses nothing.
        </p>
      )}
      {changed.length > 0 && (
        <section aria-label="Uncommitted">
          <h4 className="pb-1 text-label font-medium text-muted">Uncommitted</h4>
          <ul>
            {changed.map((file) => (
              <ChangedFileRow key={file.file} dir={path} file={file} />
            ))}
          </ul>
          {changedCount > changed.length && (
            <p className="text-label text-faint">and {changedCount - changed.length} more</p>
          )}
        </section>
      )}
      {isRemovable && !isOwnFolder && removal}
      {!isRemovable && !isOwnFolder && (
        <p className="text-muted">
          Not removable from here: some of these changes are real work and exist in no commit. Commit them to
          a branch first.
        </p>
      )}
      {recentCommits.length > 0 && (
        <section aria-label="Last commits">
          <h4 className="pb-1 text-label font-medium text-muted">
            Last commits, which say what this was for
          </h4>
          <ul className="flex flex-col gap-0.5 text-label">
            {recentCommits.map(({ hash, subject }) => (
              <li key={hash} className="flex gap-2.5">
                <span className="font-mono text-faint">{hash}</span>
                <span className="min-w-0 truncate">{subject}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

type ChangedFile = RpcOutputs["insights"]["worktreeDetail"]["changed"][number];

/**
 * Keeps its own open state, so several diffs can be open at the same time.
 */
function ChangedFileRow({ dir, file }: { dir: string; file: ChangedFile }) {
  const [isOpen, setOpen] = useState(false);
  const { status, added, removed } = file;
  // Only when both counts are null is the file labelled "new". A single null counts as 0, so 4
  // added and null removed gives "+4 -0".
  const counts = added === null && removed === null ? "new" : `+${added ?? 0} -${removed ?? 0}`;
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="focus-inset flex min-h-7 w-full items-center gap-3 rounded-control px-2 text-left text-label transition-colors hover:bg-surface-2"
      >
        <span className="w-6 font-mono text-faint">{status.trim() || "?"}</span>
        <span className="min-w-0 flex-1 truncate font-mono">{file.file}</span>
        <span className="digits text-muted">{counts}</span>
      </button>
      {isOpen && <SuggestionFileDiff dir={dir} file={file.file} />}
    </li>
  );
}

/**
 * Mounted only while its row is open, so the diff is not requested before the user asks for it.
 */
function SuggestionFileDiff({ dir, file }: { dir: string; file: string }) {
  const { data, error, isPending } = rpc.insights.fileDiff.useQuery({ dir, file }, { retry: false });
  // Gives the short messages one look, whether they stand alone or surround the patch.
  const say = (text: string) => <p className="px-2 py-1 text-label text-muted">{text}</p>;
  if (isPending) return say("Reading…");
  if (!data)
    return <Failure className="px-2 py-1">{errorSentence(error, "Could not read that file.")}</Failure>;
  // Tested before the patch, so that a binary file without patch text is not reported as
  // unchanged.
  if (data.binary) return say("Binary file, nothing to show.");
  if (!data.patch) return say("No change to show.");
  // An untracked file has nothing to compare with, so its text is shown plain under a note. The
  // truncation note comes after the scroll area and stays visible while the patch scrolls.
  return (
    <div className="my-1 rounded-control border border-hairline bg-bg">
      {data.untracked && say("New file, so this is its whole contents.")}
      <div className="max-h-96 overflow-auto pt-2">
        <Patch text={data.patch} isPlain={data.untracked} />
      </div>
      {data.truncated && say("Truncated. Open it in a terminal for the rest.")}
    </div>
  );
}
