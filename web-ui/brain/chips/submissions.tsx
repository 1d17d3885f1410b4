/*
 * Lists the chips that are in progress and lets the viewer read, decide on or edit them.
 * `ChipSubmissions` loads the list and remembers which row is open, together with the hash that
 * the row had at that moment. An open row renders a `SubmissionPane`, and comparing the remembered
 * hash with the current one shows whether the author has saved again since. Editing loads the
 * draft first and then hands it to the caller.
 */
import { useState } from "react";
import { Badge, MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Spinner } from "../../kit/loading.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { ReadState } from "../../shell/read-state.js";
import { type ChipTarget, type Submission, targetOfDraft } from "./read-chip.js";
import { SubmissionPane } from "./submission-pane.js";

interface ChipSubmissionsProps {
  isAdmin: boolean;
  canPlatformChips: boolean;
  /** Opens one of the viewer's own chips in the editor. */
  onEdit: (target: ChipTarget) => void;
}

/**
 * Returns the submissions. Reloads them each time the tab is opened, because a reviewer may have decided in the
 * meantime.
 */
export const useSubmissions = () =>
  rpc.capabilities.submissions.useQuery(undefined, { ...cloudRead, staleTime: 0 });

/** Shows the chips that aren't published yet. Reviewers see everybody's, and authors see their own. */
export function ChipSubmissions({ isAdmin, canPlatformChips, onEdit }: ChipSubmissionsProps) {
  // Background reloads keep the rows on screen. `isFetching` then shows the spinner, and is also
  // passed down so that nobody can decide while the list may be changing.
  const query = useSubmissions();
  // One entry for the whole list, so opening a row closes the one that was open. The hash isn't
  // updated when the list reloads, because the difference is what tells the viewer about a newer
  // text.
  const [opened, open] = useState<{ key: string; hash: string } | null>(null);
  // An admin can review every row. Someone with only `canPlatformChips` can review the rows
  // without an organization.
  const canReview = ({ orgId }: Submission) => isAdmin || (orgId === null && canPlatformChips);
  return (
    <section aria-label="Submissions" className="flex flex-col gap-2">
      <ReadState query={query} waiting="Loading submissions...">
        {({ submissions }) => (
          <>
            <p className="flex items-center gap-2 text-muted">
              {submissions.length === 0
                ? "Nothing in flight."
                : sumOf(submissions, isAdmin || canPlatformChips)}
              {query.isFetching && <Spinner />}
            </p>
            <ul className="flex flex-col gap-2 outline-none">
              {submissions.map((row) => {
                // Serves as the React key and as the identity of the open row. It must not contain
                // the hash, or a newer save would close the row instead of showing the notice.
                const key = keyOf(row);
                return (
                  <SubmissionRow
                    key={key}
                    row={row}
                    canReview={canReview(row)}
                    isListLoading={query.isFetching}
                    openedHash={key === opened?.key ? opened.hash : null}
                    onToggle={() => open(key === opened?.key ? null : { key, hash: row.reviewHash })}
                    onDecided={() => open(null)}
                    onEdit={row.mine ? onEdit : undefined}
                  />
                );
              })}
            </ul>
          </>
        )}
      </ReadState>
    </section>
  );
}

/**
 * Without a `versionId`, the chip's id and version stand in for it: chip "audit" in version 3
 * gives "audit@3".
 */
const keyOf = ({ versionId, capabilityId, version }: Submission) =>
  String(versionId ?? `${capabilityId}@${version}`);

/**
 * Only called for a list that isn't empty. The caller has its own text for an empty one.
 */
function sumOf(submissions: readonly Submission[], isReviewer: boolean): string {
  if (!isReviewer) return `${submissions.length} of your chips are in progress.`;
  // Only rows with the status "submitted" wait for a reviewer. Of five rows with two submitted,
  // the result is "2 awaiting review, 5 open in total."
  const waiting = submissions.filter(({ status }) => status === "submitted").length;
  return `${waiting} awaiting review, ${submissions.length} open in total.`;
}

/**
 * The click handler doesn't wait for this promise, so failures are caught here and shown as a
 * toast. Otherwise they would become unhandled rejections.
 */
async function edit(row: Submission, onEdit: (target: ChipTarget) => void): Promise<void> {
  try {
    // The editor opens only after the draft has loaded. If loading fails, `onEdit` isn't called
    // and the list stays as it was.
    onEdit(await targetOfDraft(row));
  } catch (error) {
    showToast(errorSentence(error, "The chip couldn't be opened."), "error");
  }
}

interface SubmissionRowProps {
  row: Submission;
  /**
   * Depends on the viewer and the chip's organization, not on its status. The row adds the check
   * for "submitted" before it offers a decision.
   */
  canReview: boolean;
  isListLoading: boolean;
  /** The hash of the text that was there when the viewer opened the row. Null while the row is closed. */
  openedHash: string | null;
  onToggle: () => void;
  /**
   * Closes the row after a decision by clearing the open entry of the list.
   */
  onDecided: () => void;
  /**
   * Undefined for chips that aren't the viewer's own, which hides the Edit button.
   */
  onEdit: ((target: ChipTarget) => void) | undefined;
}

function SubmissionRow(props: SubmissionRowProps) {
  const { row, canReview, isListLoading, openedHash, onToggle, onDecided, onEdit } = props;
  const { capabilityId, label, version, status, orgId, reviewNote } = row;
  // Tests for null, because the row has no open state of its own and `openedHash` carries that
  // too.
  const isOpen = openedHash !== null;
  return (
    <li className="flex flex-col gap-3 rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <span className="min-w-0 font-medium wrap-anywhere">{label || capabilityId}</span>
        <MonoText className="wrap-anywhere">{capabilityId}</MonoText>
        <span className="text-label text-muted">v{version}</span>
        <Badge tone={status === "rejected" ? "warn" : "neutral"}>{status}</Badge>
        {orgId === null && <Badge tone="accent">Every organization</Badge>}
        <span className="ml-auto flex gap-1">
          {onEdit && (
            <Button type="button" variant="ghost" size="sm" onClick={() => void edit(row, onEdit)}>
              Edit
            </Button>
          )}
          <Button type="button" variant="ghost" size="sm" aria-expanded={isOpen} onClick={onToggle}>
            {isOpen ? "Hide" : "Read"}
          </Button>
        </span>
      </div>
      {reviewNote && <p className="text-warn whitespace-pre-line wrap-anywhere">Sent back: {reviewNote}</p>}
      {isOpen && (
        <SubmissionPane
          // Create a new pane if the author has saved a newer text, because everything in the pane belongs to one text.
          key={row.reviewHash}
          row={row}
          canDecide={canReview && status === "submitted"}
          isListLoading={isListLoading}
          isNewer={openedHash !== row.reviewHash}
          onDecided={onDecided}
        />
      )}
    </li>
  );
}
