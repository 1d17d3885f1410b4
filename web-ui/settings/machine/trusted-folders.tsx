/*
 * Lists the approved folders and removes an approval after a confirmation. The list comes from one
 * query. A removal that gets an answer invalidates the cached approvals, so the row disappears
 * through a new read and not by a local change. Names and paths are escaped before they are
 * displayed, while requests use the unchanged key.
 */
import { escapeInvisibleChars } from "../../../common/visible-text.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { dayText } from "../../shell/dates.js";
import { ReadState } from "../../shell/read-state.js";

type Approval = RpcOutputs["trust"]["list"][number];

/** Lists the folders whose own programs the user has allowed, and lets them undo that. */
export default function TrustedFoldersSettings() {
  const approvals = rpc.trust.list.useQuery();
  return (
    <ReadState
      query={approvals}
      waiting="Loading trusted folders…"
      failure={(sentence) => `Could not load trusted folders: ${sentence}`}
    >
      {(list) => (list.length > 0 ? <ApprovalList approvals={list} /> : <NoApprovals />)}
    </ReadState>
  );
}

function NoApprovals() {
  return <p className="text-muted">No folders allowed yet.</p>;
}

function ApprovalList({ approvals }: { approvals: readonly Approval[] }) {
  const cache = rpc.useUtils();
  const removal = useAction(rpc.trust.remove, {
    // The second argument is the input of this run, so the message names the right folder. The
    // approval may be gone already, for example after a removal in another window. The list is
    // read again in that case too, which clears the outdated row.
    onDone: ({ removed }, { key }) => {
      if (!removed) showToast(`${nameOf(key)} was already removed.`);
      return cache.trust.invalidate();
    },
    onFailed: (error, { key }) =>
      showToast(`Could not remove ${nameOf(key)}: ${errorSentence(error)}`, "error"),
  });
  // The callbacks above may use this constant, because they run only after it is set. If the list
  // no longer has the key, the key itself serves as the name, and it is escaped as well.
  const nameOf = (key: string) =>
    escapeInvisibleChars(approvals.find((approval) => approval.key === key)?.displayName ?? key);
  // Takes the key and not the displayed name, since two folders can have the same name.
  const remove = async (key: string) => {
    const isMeant = await confirmDialog(
      `${nameOf(key)} becomes read-only: git runs with its programs off and Claude won't start there until you allow it again.`,
      { title: "Remove folder", confirmLabel: "Remove", danger: true },
    );
    if (isMeant) removal.run({ key });
  };
  return (
    <ul className="divide-y divide-hairline rounded-card border border-hairline">
      {approvals.map(({ key, displayName, entryCount, approvedAt }) => {
        const name = escapeInvisibleChars(displayName);
        // Only for display. The escaped path can differ from the key, so a removal that sent it
        // might not find the approval.
        const path = escapeInvisibleChars(key);
        return (
          <li key={key} className="flex items-center gap-4 px-3 py-2">
            <div className="min-w-0 flex-1">
              <p className="truncate" title={name}>
                {name}
              </p>
              <p className="truncate font-mono text-label text-faint" title={path}>
                {path}
              </p>
            </div>
            <span className="digits shrink-0 text-label text-muted">
              {describeApproval(entryCount, approvedAt)}
            </span>
            <Button type="button" size="sm" aria-label={`Remove ${name}`} onClick={() => void remove(key)}>
              Remove
            </Button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * Leaves out the comma along with the date if dayText has no text for it, so one program without a
 * valid date gives just "1 program".
 */
export function describeApproval(programs: number, approvedAt: string): string {
  const count = counted(programs, "program");
  const date = dayText(approvedAt);
  return date ? `${count}, ${date}` : count;
}
