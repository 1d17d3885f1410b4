/*
 * Lists the waiting proposals in a folding panel, each with its note, the changes it would make
 * and buttons to accept or reject it. The panel changes no data itself: a decision goes to the
 * parent as an id, and the entry disappears once the parent passes a list without it. Its own
 * state is only whether it is open and how many proposals it saw last.
 */
import { useState } from "react";
import { ownValue } from "../../../common/json.js";
import type { Boards } from "../../../common/lab/board-tree.js";
import type { BlueprintProposal } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { dayText } from "../../shell/dates.js";
import { EMPTY_BOARD } from "../model/board-draft.js";
import { boardName } from "../model/board-path.js";
import { proposalLines } from "../model/proposal-lines.js";
import { FoldingPanel } from "./folding-panel.js";

interface ProposalsPanelProps {
  /**
   * Proposals for any board, not only the open one. They are shown in the order given.
   */
  proposals: readonly BlueprintProposal[];
  /**
   * Used to name the board of a proposal and to describe its changes. A proposal for a board that
   * has no entry here is described against an empty board.
   */
  boards: Boards;
  /**
   * The open board. Only proposals for a different board get a line that says where they belong.
   */
  boardKey: string;
  /** The proposal that is being accepted or rejected. Null if there is none. */
  busyId: string | null;
  onAccept: (proposalId: string) => void;
  onReject: (proposalId: string) => void;
}

/** The changes that agents propose. The panel opens when a new one arrives. */
export function ProposalsPanel(props: ProposalsPanelProps) {
  const { proposals, boards, boardKey, busyId } = props;
  // Starts open if something is already waiting. After that the user can fold it at any time.
  const [isOpen, setOpen] = useState(proposals.length > 0);
  const [count, setCount] = useState(proposals.length);
  // Compares with the previous render while rendering, so the panel opens in the same update that
  // shows the new entry. Storing the new count ends the repetition, because the next pass finds
  // both numbers equal.
  if (proposals.length !== count) {
    setCount(proposals.length);
    // Only growth opens the panel. From 1 to 2 it unfolds, even if the user had folded it, but
    // from 2 to 1 it stays as it is, so deciding on a proposal doesn't move anything.
    if (proposals.length > count) setOpen(true);
  }
  return (
    <FoldingPanel
      title="Proposals"
      count={proposals.length}
      isCalling={proposals.length > 0}
      isOpen={isOpen}
      onToggle={() => setOpen(!isOpen)}
    >
      {proposals.length === 0 && (
        <p className="text-muted">
          Nothing waiting. Sessions record changes with{" "}
          <code className="font-mono text-label text-ink">plenara blueprint propose</code>.
        </p>
      )}
      <ul className="flex flex-col gap-2">
        {proposals.map((proposal) => (
          <li
            key={proposal.id}
            className="flex flex-col gap-2 rounded-card border border-hairline-strong p-2.5"
          >
            {proposal.note && <p className="wrap-anywhere">{proposal.note}</p>}
            {proposal.boardKey !== boardKey && (
              <p className="text-label text-muted">on {boardName(boards, proposal.boardKey)}</p>
            )}
            <ul className="flex flex-col gap-0.5 text-label wrap-anywhere">
              {proposalLines(proposal, ownValue(boards, proposal.boardKey) ?? EMPTY_BOARD).map(
                (line, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: two lines can read the same.
                  <li key={index}>{line}</li>
                ),
              )}
            </ul>
            <div className="flex items-center gap-1.5">
              <Button
                type="button"
                variant="primary"
                size="sm"
                disabled={busyId !== null}
                onClick={() => props.onAccept(proposal.id)}
              >
                {busyId === proposal.id ? "Working…" : "Accept"}
              </Button>
              <Button
                type="button"
                variant="ghost"
                size="sm"
                disabled={busyId !== null}
                onClick={() => props.onReject(proposal.id)}
              >
                Reject
              </Button>
              <time dateTime={proposal.createdAt} className="ml-auto text-label text-faint">
                {dayText(proposal.createdAt)}
              </time>
            </div>
          </li>
        ))}
      </ul>
    </FoldingPanel>
  );
}
