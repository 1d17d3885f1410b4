import type { ReactNode } from "react";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import type { ReviewThread } from "../../../common/reviews/threads.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Textarea } from "../../kit/input.js";
import { TickBox } from "../../kit/tick-box.js";
import { commandKey } from "../../shell/machine-texts.js";
import { RemoveReviewCommentButton } from "../../shell/reviews/remove-buttons.js";
import { ReviewFileList } from "../../shell/reviews/review-file-list.js";
import { onSendKey } from "../../shell/send-text.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { CommentAge } from "./comment-age.js";

interface ReviewThreadRowProps {
  thread: ReviewThread;
  isSelected: boolean;
  onSelect: (isSelected: boolean) => void;
  /** The key that the unsent reply is stored under. */
  replyKey: string;
  /** Whether a reply to any thread of the panel is being sent. */
  isReplying: boolean;
  onReply: (typed: string) => void;
  isChangingStatus: boolean;
  onStatus: (status: "active" | "resolved") => void;
  onRemoved: (comment: ReviewComment) => unknown;
  onFileRemoved: () => unknown;
}

/** A client's comment on one spot of the design, with all replies. */
export function ReviewThreadRow(props: ReviewThreadRowProps) {
  const { thread, isSelected, onSelect, replyKey, onRemoved, onFileRemoved } = props;
  const { root, replies } = thread;
  const isActive = root.status === "active";
  const typed = useUnsentText(replyKey);
  const reply = () => props.onReply(typed);
  return (
    <article aria-label={`Thread by ${root.author_name}`} className="flex gap-3 py-4">
      {isActive && (
        <TickBox
          checked={isSelected}
          title="Select for Apply with Claude"
          aria-label="Select for Apply with Claude"
          onChange={(event) => onSelect(event.target.checked)}
          className="mt-1"
        />
      )}
      <div className="flex min-w-0 flex-1 flex-col gap-3">
        <Entry comment={root} isPin onRemoved={() => onRemoved(root)} onFileRemoved={onFileRemoved} />
        {replies.length > 0 && (
          <ul className="flex flex-col gap-3 border-l border-hairline-strong pl-4">
            {replies.map((comment) => (
              <li key={comment.id}>
                <Entry comment={comment} onRemoved={() => onRemoved(comment)} onFileRemoved={onFileRemoved} />
              </li>
            ))}
          </ul>
        )}
        <Textarea
          rows={2}
          value={typed}
          placeholder={`Reply as the team... (${commandKey()}+Enter to send)`}
          aria-label={`Reply to ${root.author_name}`}
          onChange={(event) => keepUnsentText(replyKey, event.target.value)}
          onKeyDown={onSendKey(reply)}
          className="min-h-14!"
        />
        <div className="flex items-center gap-2">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={props.isReplying || !typed.trim()}
            onClick={reply}
          >
            {props.isReplying ? "Sending..." : "Reply"}
          </Button>
          <Button
            type="button"
            variant={isActive ? "ghost" : "secondary"}
            size="sm"
            disabled={props.isChangingStatus}
            onClick={() => props.onStatus(isActive ? "resolved" : "active")}
          >
            {isActive ? "Resolve" : "Reopen"}
          </Button>
        </div>
      </div>
    </article>
  );
}

interface EntryProps {
  comment: ReviewComment;
  isPin?: boolean;
  onRemoved: () => unknown;
  onFileRemoved: () => unknown;
}

function Entry({ comment, isPin = false, onRemoved, onFileRemoved }: EntryProps): ReactNode {
  const { id, author_kind, author_name, created_at, page_url, loc_element_text, body, files } = comment;
  const isClient = author_kind === "client";
  return (
    <div className="min-w-0">
      <div className="flex min-h-6 items-center gap-2">
        <Badge tone={isClient ? "accent" : "neutral"}>{isClient ? "Client" : "Team"}</Badge>
        <span title={author_name} className="min-w-0 shrink truncate font-medium">
          {author_name}
        </span>
        <CommentAge iso={created_at} />
        {isPin && page_url && (
          <span title={page_url} className="min-w-0 flex-1 truncate font-mono text-label text-faint">
            {page_url}
          </span>
        )}
        <span className="-my-1 ml-auto flex shrink-0">
          <RemoveReviewCommentButton id={id} isPin={isPin} author={author_name} onRemoved={onRemoved} />
        </span>
      </div>
      <p className={classNames("max-w-[70ch] whitespace-pre-wrap wrap-anywhere", !isPin && "text-muted")}>
        {body}
      </p>
      {isPin && loc_element_text && (
        <p className="truncate text-label text-muted">{`on "${loc_element_text}"`}</p>
      )}
      <ReviewFileList files={files} onRemoved={onFileRemoved} />
    </div>
  );
}
