/*
 * Shows a button with the number of waiting memories and opens the review queue in a modal. The
 * queue's code is imported through `onDemand`, apart from this module.
 */
import { useState } from "react";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { onDemand } from "../../shell/on-demand.js";

const MemoryReviewQueue = onDemand(() =>
  import("./memory-review-queue.js").then((file) => file.MemoryReviewQueue),
);

const WHAT = "Agents want the team to remember these facts.";

/** Opens the memories that are waiting for review. */
export function MemoryReviewButton({ count }: { count: number }) {
  const [isOpen, setOpen] = useState(false);
  // Deciding on the last memory closes the modal. Without this reset, `isOpen` would stay true and
  // the modal would reopen by itself when the count next rises above 0.
  if (isOpen && count === 0) setOpen(false);
  if (count === 0) return null;
  return (
    <>
      <Button type="button" size="sm" title={WHAT} onClick={() => setOpen(true)}>
        Review
        <CountBadge tone="review">{count}</CountBadge>
      </Button>
      <Modal open={isOpen} size="lg" title="Waiting for review" onClose={() => setOpen(false)}>
        <p className="mb-4 text-muted">{WHAT}</p>
        <MemoryReviewQueue hasTitle={false} />
      </Modal>
    </>
  );
}
