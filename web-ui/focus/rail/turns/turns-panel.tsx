/*
 * Renders the recorded turns of a session as a list in which one row at a time can be unfolded.
 * The list query supplies the turns, turnRows turns them into display rows, and the unfolded row
 * offers its files, restores and reviews. Clicks on those buttons go to restoreTurn and
 * reviewTurn, which show their own questions and toasts and invalidate the cached lists when they
 * finish. Whether a restore or a review is under way is read from shared state and not kept here,
 * so it is still right after a row is folded or the panel is left.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusTurn } from "../../../../common/focus/snapshots.js";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { DropdownMenu } from "../../../kit/dropdown-menu.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { FileIcon } from "../../explorer/file-icon.js";
import { fileNameOf } from "../../model/tab-keys.js";
import { RailRow } from "../rail-row.js";
import { restoreTurn, reviewTurn, useIsRestoring, useIsReviewing, useReviewer } from "./turn-actions.js";
import { reviewModelChoices, type SnapshotRef, type TurnRow, turnRows } from "./turn-rows.js";

interface TurnsPanelProps {
  session: FocusSession;
  running: boolean;
  /** Whether the agent is in the middle of a turn. */
  claudeWorking: boolean;
  /**
   * Takes the path first and then the number of the turn whose diff is wanted.
   */
  onOpenDiff: (path: string, turn: number) => void;
  onSend: (text: string) => void;
}

/** Shows what the agent has changed in the folder, turn by turn, and lets the user restore earlier states. */
export function TurnsPanel(props: TurnsPanelProps) {
  const { id: sessionId, workingProjectDir } = props.session;
  // Holds the turn's number and not its row, because the rows are built anew on every render. With
  // the number, the same turn stays open when newer ones are added above it.
  const [openTurn, setOpenTurn] = useState<number | null>(null);
  // Without a folder, skipToken keeps the query from running at all.
  const turns = rpc.focus.turns.list.useQuery(workingProjectDir ? { sessionId } : skipToken, {
    refetchOnWindowFocus: true,
  });
  const failure = useReadFailure(turns);
  // This return has to come after the hooks above, since React needs the same hooks in the same
  // order on every render, also when the folder is set later.
  if (!workingProjectDir) return <p className="px-3 py-4 text-muted">Pick a working folder first.</p>;
  return (
    <>
      <p className="border-b border-hairline p-3 text-label text-muted">
        Each turn of Claude's, newest first. Restore puts the folder back as it was; the restore can be
        undone.
      </p>
      <Failure className="px-3 py-4">{failure}</Failure>
      {turns.isPending && !failure && <Spinner className="m-4" />}
      {turns.data?.length === 0 && (
        <p className="px-3 py-4 text-muted">No turns yet. They appear as Claude works.</p>
      )}
      <ul>
        {turnRows(turns.data ?? [], new Date()).map((row) => (
          <RailRow
            key={row.n}
            main={{
              "aria-expanded": row.n === openTurn,
              // A click on the open row closes it. A click on another row moves the opening there,
              // because there is only one number to hold.
              onClick: () => setOpenTurn(row.n === openTurn ? null : row.n),
            }}
            below={row.n === openTurn && <OpenTurn {...props} row={row} turns={turns.data ?? []} />}
          >
            <TurnHead row={row} isOpen={row.n === openTurn} />
          </RailRow>
        ))}
      </ul>
    </>
  );
}

function TurnHead({ row, isOpen }: { row: TurnRow; isOpen: boolean }) {
  const { title, kind, when, took, prompt, counts } = row;
  // Null if the counts are unknown, which shows no line at all, whereas an empty list shows "no
  // files changed". Zero counts are dropped: M 2, A 0, D 1 is shown as "M 2  D 1".
  const letters = counts && (["M", "A", "D"] as const).filter((letter) => counts[letter] > 0);
  return (
    <>
      <span className="flex items-center gap-2">
        <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="shrink-0 text-muted" />
        <span
          className={classNames(
            "min-w-0 flex-1 truncate",
            kind === "restore" ? "text-muted italic" : "font-medium",
          )}
        >
          {title}
        </span>
        <span className="digits shrink-0 text-label text-muted">
          {when} · {took ?? "running"}
        </span>
      </span>
      {prompt && (
        <span title={prompt} className="block truncate pl-5.5">
          {prompt}
        </span>
      )}
      {counts && letters && (
        <span className="digits block pl-5.5 text-label text-faint">
          {letters.length === 0
            ? "no files changed"
            : letters.map((letter) => `${letter} ${counts[letter]}`).join("  ")}
        </span>
      )}
    </>
  );
}

/**
 * Needs a color for each status that a changed path can have, because the file list looks them up
 * without a fallback.
 */
const letterColors = { A: "text-running", M: "text-warn", D: "text-blocked" };

interface OpenTurnProps extends TurnsPanelProps {
  row: TurnRow;
  turns: readonly FocusTurn[];
}

function OpenTurn({ session, running, claudeWorking, onOpenDiff, onSend, row, turns }: OpenTurnProps) {
  const { id: sessionId, runtime } = session;
  // A turn that is still running has no recorded end, so "after" is null and neither the review
  // nor "Restore to after" is offered. Files that aren't known yet arrive as an empty list.
  const { n, kind, files, before, after } = row;
  const isRestoring = useIsRestoring(sessionId);
  // The label of the model that reviews this very turn, or null.
  const reviewer = useReviewer(sessionId, n);
  // True for a review of any turn in any session, because only one may run at a time. Together
  // with the reviewer it decides the wording: if turn 2 is being reviewed, turn 2 says "This turn"
  // and turn 3 says "Another turn".
  const isReviewing = useIsReviewing();
  const isTurn = kind === "turn";
  // Builds both restore buttons. They are disabled while a restore of this session is under way,
  // and blocked with a reason while the agent is in a turn. Without a running Claude agent, onSend
  // is null, and the toast after the restore then has no "Tell Claude" button.
  const restoreButton = (label: string, to: SnapshotRef) => (
    <Button
      type="button"
      size="sm"
      disabled={isRestoring}
      obstacle={claudeWorking ? "Wait for Claude to finish its turn" : null}
      onClick={() =>
        void restoreTurn(to, {
          sessionId,
          turns,
          onSend: running && runtime === "claude" ? onSend : null,
        })
      }
    >
      {label}
    </Button>
  );
  return (
    <div className="flex flex-col gap-2 pr-3 pb-3 pl-8">
      <ul>
        {files.map(({ path, status }) => (
          <li key={path}>
            <button
              type="button"
              title={`${path}: open this ${kind}'s diff`}
              onClick={() => onOpenDiff(path, n)}
              className="focus-inset flex min-h-6 w-full items-center gap-1.5 text-left hover:bg-surface-2"
            >
              <span className={classNames("w-3 font-mono text-label font-bold", letterColors[status])}>
                {status}
              </span>
              <FileIcon name={fileNameOf(path)} />
              <span className="min-w-0 truncate">{path}</span>
            </button>
          </li>
        ))}
      </ul>
      {reviewer && (
        <p className="flex items-center gap-2 text-muted">
          <Spinner />
          Reviewing with {reviewer}…
        </p>
      )}
      <div className="flex flex-wrap gap-1.5">
        {before && restoreButton(isTurn ? "Restore to before" : "Undo this restore", before)}
        {isTurn && after && files.some(({ status }) => status !== "D") && (
          <DropdownMenu
            trigger="Review with…"
            obstacle={isReviewing ? `${reviewer ? "This" : "Another"} turn is being reviewed.` : null}
            triggerTitle="Have another model review this turn; its findings become review comments"
            items={reviewModelChoices(session).map((choice) => ({
              label: choice.label,
              // The choice carries the model for the server and the label under which the review
              // is registered. useReviewer reads that label back for the line with the spinner.
              onSelect: () => void reviewTurn(sessionId, n, choice),
            }))}
          />
        )}
        {isTurn && after && restoreButton("Restore to after", after)}
      </div>
    </div>
  );
}
