/*
 * Shows the review comments of a session in two groups: pending ones, which a button sends to the
 * chosen target, and sent ones, which stay folded until the user opens them. The comments come
 * from the list query, and the tray keeps only the folding as its own state. Sending and clearing
 * go through `send-review.ts`, which invalidates that query afterwards, so comments change groups
 * when the new list arrives. Whether either action is under way is also read from there, by
 * session.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { fileNameOf, folderOf } from "../model/tab-keys.js";
import type { ReviewTarget } from "../workspace/focus-workspace-view.js";
import { clearSent, sendReview, useIsClearing, useIsSendingReview } from "./send-review.js";

type Comment = RpcOutputs["focus"]["review"]["list"][number];

interface ReviewTrayProps {
  sessionId: string;
  target: ReviewTarget;
  onOpenAt: (path: string, line: number) => void;
}

/** The review comments on the agent's work, which the user can send to an agent. */
export function ReviewTray({ sessionId, target, onOpenAt }: ReviewTrayProps) {
  // While the list is loading it counts as empty, so the tray stays hidden until there is
  // something to show.
  const { data: comments = [] } = rpc.focus.review.list.useQuery({ sessionId });
  const [showsSent, setShowsSent] = useState(false);
  const isSending = useIsSendingReview(sessionId);
  const isClearing = useIsClearing(sessionId);
  // This return must stay below the hooks, because React needs the same hooks to run in each
  // render. It looks at all comments, so a tray with only sent ones still appears, with "Review
  // (0)" and a disabled send button.
  if (comments.length === 0) return null;
  const pending = comments.filter(({ status }) => status === "pending");
  const sent = comments.filter(({ status }) => status === "sent");
  // The main target is named by fixed words; other targets bring their own label.
  const isMain = target.kind === "main";
  // Both groups share this markup. Keys are comment ids, so a row keeps its identity when others
  // leave the list.
  const rows = (some: readonly Comment[]) => (
    <ul>
      {some.map((comment) => (
        <CommentRow key={comment.id} comment={comment} onOpenAt={onOpenAt} />
      ))}
    </ul>
  );
  return (
    <section
      aria-label="Review"
      className="flex max-h-[40%] min-h-24 flex-col overflow-y-auto border-t border-hairline pb-1"
    >
      <header className="sticky top-0 z-1 flex shrink-0 items-center gap-2 bg-surface-1 py-1.5 pr-2 pl-3">
        <h4 className="digits mr-auto shrink-0 text-label font-semibold text-muted">
          {`Review (${pending.length})`}
        </h4>
        <Button
          type="button"
          size="sm"
          disabled={pending.length === 0 || isSending}
          title={`Send the pending comments as one prompt to ${isMain ? "the Claude terminal" : target.label}`}
          onClick={() => void sendReview(sessionId, target)}
          className="min-w-0 shrink!"
        >
          <span className="truncate">
            {isSending ? "Sending…" : `Send to ${isMain ? "Claude" : target.label}`}
          </span>
        </Button>
      </header>
      {rows(pending)}
      {sent.length > 0 && (
        <div className="flex items-center gap-2 px-2 text-label text-muted">
          <button
            type="button"
            aria-expanded={showsSent}
            onClick={() => setShowsSent(!showsSent)}
            className="flex min-h-7 flex-1 items-center gap-1.5 rounded-control px-1 text-left hover:text-ink"
          >
            <Icon name={showsSent ? "chevron-down" : "chevron-right"} className="size-3!" />
            {`Sent (${sent.length})`}
          </button>
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={isClearing}
            onClick={() => void clearSent(sessionId)}
          >
            Clear sent
          </Button>
        </div>
      )}
      {showsSent && rows(sent)}
    </section>
  );
}

/**
 * The whole row is one button that opens the file at the comment's first line, even if the comment
 * is outdated. A body that is blank after trimming is replaced by "Suggested replacement".
 */
function CommentRow({ comment, onOpenAt }: { comment: Comment } & Pick<ReviewTrayProps, "onOpenAt">) {
  const { path, startLine, endLine, by, outdated, body } = comment;
  const lines = endLine > startLine ? `${startLine}-${endLine}` : startLine;
  return (
    <li>
      <button
        type="button"
        title={outdated ? "The commented lines are gone from the file" : `${path}:${startLine}`}
        onClick={() => onOpenAt(path, startLine)}
        className="focus-inset block w-full px-3 py-1 text-left hover:bg-surface-2"
      >
        <span className="flex gap-2 text-label text-muted">
          <span className="flex min-w-0 font-mono">
            <span className="min-w-0 truncate">{fileNameOf(path)}</span>
            <span className="shrink-0">:{lines}</span>
          </span>
          <span className="min-w-0 flex-1 truncate">{folderOf(path)}</span>
          {by && <span className="shrink-0">{by}</span>}
          {outdated && <span className="shrink-0 text-warn">outdated</span>}
        </span>
        <span className="line-clamp-2 wrap-anywhere">{body.trim() || "Suggested replacement"}</span>
      </button>
    </li>
  );
}
