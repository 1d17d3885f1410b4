import { REVIEW_COLUMN } from "../../../common/records/columns.js";
import { Badge } from "../../kit/badge.js";
import { obstacleProps } from "../../kit/button.js";
import { cardAssigneeName } from "../../kit/cloud-member-rules.js";
import { useCloudMembersBySub } from "../../kit/cloud-members.js";
import { MemberAvatar } from "../../kit/member-avatar.js";
import { StatusDot } from "../../kit/status-dot.js";
import { ToneStripe } from "../../kit/surface-card.js";
import { avatarColorClass } from "../../shell/card-texts.js";
import { NEEDS_INPUT } from "../../shell/sessions/session-status.js";
import { CommentAge } from "../comments/comment-age.js";
import { type InboxCard, inboxColumnLabel, inboxColumnTone } from "./inbox-cards.js";

interface InboxRowProps {
  card: InboxCard;
  /** Whether the card's agent is waiting for the user. */
  isWaiting: boolean;
  onOpen: () => void;
}

export function InboxRow({ card, isWaiting, onOpen }: InboxRowProps) {
  const { cardTitle, columnId, assignee, assigneeSub, sessionState, updatedAt, joinedByMe } = card;
  const owner = cardAssigneeName({ assignee, primaryAssigneeSub: assigneeSub }, useCloudMembersBySub());
  const tone = inboxColumnTone(columnId);
  const stripe = isWaiting ? NEEDS_INPUT.tone : tone;
  return (
    <button
      type="button"
      title={cardTitle}
      data-help="home#card"
      onClick={onOpen}
      {...(!joinedByMe && obstacleProps("Join this project to open the card"))}
      className="focus-inset relative flex min-h-9 w-full flex-col justify-center gap-x-3 gap-y-1 rounded-control py-1.5 pr-2.5 pl-3 text-left transition-colors [contain-intrinsic-height:auto_2.25rem] [content-visibility:auto] not-aria-disabled:hover:bg-surface-2 aria-disabled:cursor-default aria-disabled:text-muted @2xl:flex-row @2xl:items-center @2xl:py-0"
    >
      {stripe !== "neutral" && <ToneStripe tone={stripe} />}
      <span className="min-w-0 truncate @2xl:flex-1">{cardTitle}</span>
      <span className="flex min-w-0 shrink-0 items-center gap-3">
        {isWaiting && <Badge tone={NEEDS_INPUT.tone}>{NEEDS_INPUT.label}</Badge>}
        {sessionState === "running" && !isWaiting && (
          <span className="flex shrink-0 items-center gap-1.5 text-label text-running">
            <StatusDot tone="running" pulse />
            running
          </span>
        )}
        {sessionState === "review" && columnId !== REVIEW_COLUMN && !isWaiting && (
          <Badge tone="review">awaiting review</Badge>
        )}
        {owner && (
          <span className="flex min-w-0 shrink-0 items-center gap-1.5 text-label text-muted">
            <MemberAvatar name={owner} size="xs" fallbackClassName={avatarColorClass(owner)} />
            <span className="max-w-32 truncate">{owner}</span>
          </span>
        )}
        <Badge tone={tone}>{inboxColumnLabel(columnId)}</Badge>
        <span className="ml-auto text-right whitespace-nowrap @2xl:min-w-22">
          <CommentAge iso={updatedAt} withTime={false} />
        </span>
      </span>
    </button>
  );
}
