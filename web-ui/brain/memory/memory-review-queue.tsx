/*
 * Lists the memories that agents have submitted, grouped by project, and sends the user's decision
 * on each to the server. `MemoryReviewQueue` owns the query, the busy flag and the error text,
 * while `Submission` only draws a row and reports clicks. After a decision the lists are
 * invalidated instead of edited here, so the rows that remain are those the server still reports.
 */
import { useState } from "react";
import type { MemorySubmission } from "../../../common/records/memory.js";
import { groupReviewItemsByProject, reviewItemMeta } from "../../../common/review-items.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { readFailureText } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { dayText } from "../../shell/dates.js";
import { pageCache } from "../../shell/page-cache.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";

const NOT_DONE = "The brain did not make that change.";

/** Facts that agents want the team to remember. The user approves or rejects them. */
export function MemoryReviewQueue({ hasTitle = true }: { hasTitle?: boolean }) {
  const { data, error } = rpc.memory.pending.useQuery(undefined, { trpc: longCall });
  const [failure, setFailure] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const pending = data?.pending ?? [];
  // Draws nothing while loading or when nothing waits. A failed load goes on, so that its message
  // can be shown.
  if (pending.length === 0 && !error) return null;

  // `decision` is also the name of the server method: "approve" calls `server.memory.approve`. One
  // busy flag covers all rows, so decisions are sent one at a time.
  const decide = async (decision: "approve" | "reject", { id }: MemorySubmission, button: HTMLElement) => {
    // Taken before the first await, while the clicked button is still on the page. The reload
    // below can remove its row.
    const keepFocus = rowFocusKeeper(button);
    setBusy(true);
    setFailure(null);
    try {
      const { ok, syncState } = await server.memory[decision].mutate({ id }, longCall);
      // The server can refuse without throwing, so a normal answer needs this check too.
      if (!ok || syncState !== "ok") setFailure(NOT_DONE);
    } catch (reason) {
      setFailure(errorSentence(reason, decision === "approve" ? "Approve failed." : "Reject failed."));
    }
    // An approved memory can appear in the project's list, so that is invalidated as well as the
    // queue. This also runs after a failure, and the buttons stay disabled until both are done, so
    // a row that is already decided can't be clicked again meanwhile.
    await Promise.all([pageCache.memory.pending.invalidate(), pageCache.memory.list.invalidate()]);
    setBusy(false);
    // Waits for the next frame, when the new rows are drawn and the buttons are enabled again. A
    // disabled button can't take focus.
    requestAnimationFrame(keepFocus);
  };
  return (
    <section aria-label="Waiting for review" className="flex flex-col gap-3">
      {hasTitle && <h3 className="font-semibold">Waiting for review</h3>}
      {error && (
        <Failure>{`Could not load submissions waiting for review. ${readFailureText(error)}`}</Failure>
      )}
      <Failure>{failure}</Failure>
      {groupReviewItemsByProject(pending).map(({ label, items }) => (
        <section key={label} aria-label={label} className="flex flex-col gap-2">
          <h4 className="text-label font-medium text-muted wrap-anywhere">{label}</h4>
          <ul className="flex flex-col gap-2 outline-none">
            {items.map((item) => (
              <Submission key={item.id} item={item} isBusy={isBusy} onDecide={decide} />
            ))}
          </ul>
        </section>
      ))}
    </section>
  );
}

interface SubmissionProps {
  item: MemorySubmission;
  isBusy: boolean;
  /**
   * The clicked button is passed along so that `decide` can look after the keyboard focus.
   */
  onDecide: (decision: "approve" | "reject", item: MemorySubmission, button: HTMLElement) => void;
}

function Submission({ item, isBusy, onDecide }: SubmissionProps) {
  return (
    <li className="flex flex-col gap-1.5 rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <p className="flex flex-wrap items-baseline gap-x-2 gap-y-1">
        <Badge>{item.type}</Badge>
        <span className="min-w-0 font-medium wrap-anywhere">{item.title}</span>
      </p>
      <p className="text-muted whitespace-pre-line wrap-anywhere">{item.body}</p>
      <div className="flex flex-wrap items-center justify-between gap-3">
        <span className="text-label text-faint">{reviewItemMeta(item, dayText(item.createdAt))}</span>
        <span className="flex gap-2">
          <Button
            type="button"
            size="sm"
            disabled={isBusy}
            onClick={({ currentTarget }) => onDecide("approve", item, currentTarget)}
          >
            Approve
          </Button>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={isBusy}
            onClick={({ currentTarget }) => onDecide("reject", item, currentTarget)}
          >
            Reject
          </Button>
        </span>
      </div>
    </li>
  );
}
