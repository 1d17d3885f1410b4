import type { ReactNode } from "react";
import { MemberAvatar } from "../../kit/member-avatar.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { CommentAge } from "./comment-age.js";

type TeamComment = RpcOutputs["board"]["listComments"][number];

interface CommentRowProps {
  comment: TeamComment;
  /** Whether an old comment shows its time besides its date. */
  withTime?: boolean;
  /** A button at the end of the comment's first line. */
  action?: ReactNode;
}

/** A comment by a member of the team. */
export function CommentRow({ comment, withTime, action }: CommentRowProps) {
  const { author_name, author_picture, author_color, created_at, body } = comment;
  // The team cloud doesn't know the names of all authors.
  const name = author_name || "Unknown";
  return (
    <div className="flex gap-2.5">
      <MemberAvatar name={name} picture={author_picture} color={author_color} size="sm" className="mt-0.5" />
      <div className="min-w-0 flex-1">
        <div className="flex min-h-6 items-center gap-2">
          <span title={name} className="min-w-0 truncate font-medium">
            {name}
          </span>
          <CommentAge iso={created_at} withTime={withTime} />
          {action && <span className="-my-1 ml-auto flex shrink-0">{action}</span>}
        </div>
        <p className="max-w-[70ch] whitespace-pre-wrap wrap-anywhere">{body}</p>
      </div>
    </div>
  );
}
