/*
 * Shows how many requests are selected and lets the user close them, merge them into one task or
 * clear the selection. The requests come from the parent, while clearing writes to the shared
 * `inbox` state.
 */
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { inbox } from "./inbox-state.js";
import { CLOSING, closeRequests, MERGING, mergeRequests } from "./request-actions.js";

interface SelectionBarProps {
  /** The selected requests that the filter shows. */
  requests: readonly ReviewComment[];
  /**
   * Passed on to `mergeRequests`, which can ask it when needed.
   */
  isShown: () => boolean;
}

/** The actions for several selected requests. */
export function SelectionBar({ requests, isShown }: SelectionBarProps) {
  const isClosing = useIsUnderWay(CLOSING);
  const isMerging = useIsUnderWay(MERGING);
  // Counts only the requests that the filter shows, whereas "Clear" also deselects the hidden
  // ones.
  const count = requests.length;
  // Must come after the hooks, because React needs them to run in the same order on each render.
  if (count === 0) return null;
  // Either action disables both buttons, since both would work on the same requests.
  const isBusy = isClosing || isMerging;
  return (
    <div
      role="toolbar"
      aria-label="Selected comments"
      className="sticky -top-4 z-1 flex flex-wrap items-center gap-2 rounded-control border border-hairline-strong bg-elev px-3 py-2"
    >
      <p role="status" className="digits mr-auto">{`${counted(count, "comment")} selected`}</p>
      <Button type="button" variant="ghost" size="sm" onClick={() => inbox.change({ selected: new Set() })}>
        Clear
      </Button>
      <Button
        type="button"
        size="sm"
        disabled={isBusy}
        onClick={() => void closeRequests(requests.map(({ id }) => id))}
      >
        {isClosing ? "Closing…" : `Close ${count}`}
      </Button>
      <Button
        type="button"
        variant="primary"
        size="sm"
        disabled={isBusy}
        onClick={() => mergeRequests(requests, isShown)}
      >
        {isMerging ? "Merging…" : "Merge into one task"}
      </Button>
    </div>
  );
}
