/*
 * Shows the entries that wait for the user's approval in one project and sends each decision to
 * the server. The pending list is read whole and narrowed to the project here. The narrowed list
 * is first shown as a count, and its rows appear only after the user opens them. A decision ends
 * by invalidating the cached lists, so a decided row disappears through the new read, not through
 * local state.
 */
import { useState } from "react";
import type { MemorySubmission } from "../../../../common/records/memory.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { cloudRead, longCall, rpc, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { ReadState } from "../../../shell/read-state.js";
import { rowFocusKeeper } from "../../../shell/row-focus.js";

/** Lists what assistants want to add to a project's brain. The user decides about each. */
export function PendingApprovals({ project }: { project: string }) {
  // The request names no project, so the reply is filtered by `submission.project` below.
  const query = rpc.memory.pending.useQuery(undefined, cloudRead);
  return (
    <section aria-label="Pending review" className="flex flex-col items-start gap-2">
      <h5 className="text-label font-medium text-muted">Pending review</h5>
      <ReadState query={query}>
        {(data) => <Waiting pending={data.pending.filter((submission) => submission.project === project)} />}
      </ReadState>
    </section>
  );
}

function Waiting({ pending }: { pending: readonly MemorySubmission[] }) {
  const [isOpen, setOpen] = useState(false);
  const verb = pending.length === 1 ? "waits" : "wait";
  return (
    <>
      <p className="flex flex-wrap items-center gap-2">
        {pending.length === 0
          ? "Nothing waits for approval."
          : `${counted(pending.length, "entry", "entries")} ${verb} for approval.`}
        {pending.length > 0 && (
          <Button
            type="button"
            variant="ghost"
            size="sm"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            {isOpen ? "Hide" : "Review"}
          </Button>
        )}
      </p>
      {isOpen && <PendingApprovalList pending={pending} />}
    </>
  );
}

function PendingApprovalList({ pending }: { pending: readonly MemorySubmission[] }) {
  // One flag for the whole list: while one decision runs, the buttons of every row are disabled,
  // so decisions go out one at a time.
  const [isBusy, setBusy] = useState(false);
  const decide = async (decision: "approve" | "reject", id: string, button: HTMLElement) => {
    // Taken before anything changes, while the clicked button is still in its row.
    const keepFocus = rowFocusKeeper(button);
    setBusy(true);
    try {
      // `decision` is also the name of the procedure, so both buttons share this code.
      const { ok, syncState } = await server.memory[decision].mutate({ id }, longCall);
      // A call can return normally and still report failure, so both fields are checked besides
      // the catch.
      if (!ok || syncState !== "ok") showToast("The brain did not make that change.", "error");
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Also reached after a failure, because the catch does not return. The rows then show what the
    // server holds now.
    const { memory, brain } = pageCache;
    await Promise.all([memory.pending.invalidate(), brain.entries.invalidate(), brain.projects.invalidate()]);
    setBusy(false);
    // Waits for a frame so that React can first render the new rows and enable the buttons again.
    // A disabled button cannot take focus.
    requestAnimationFrame(keepFocus);
  };
  return (
    <ul className="flex flex-col gap-3">
      {pending.map(({ id, type, title }) => (
        <li key={id}>
          <p className="wrap-anywhere">{`${type}: ${title}`}</p>
          <span className="flex gap-2 pt-1">
            <Button
              type="button"
              variant="primary"
              size="sm"
              disabled={isBusy}
              onClick={({ currentTarget }) => void decide("approve", id, currentTarget)}
            >
              Approve
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isBusy}
              onClick={({ currentTarget }) => void decide("reject", id, currentTarget)}
            >
              Reject
            </Button>
          </span>
        </li>
      ))}
    </ul>
  );
}
