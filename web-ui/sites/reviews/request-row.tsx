/*
 * Renders one request as a row with its text, files, action buttons and, when open, a reply box.
 * Selection and the open reply live in the shared `inbox` state, while the unfolding of a long
 * text belongs to the row. The buttons only start work in the actions module, and the row learns
 * of its progress through the names of that work. A request without an id is still shown, but what
 * needs an id is blocked or left out.
 */
import { memo, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { webAddress } from "../../../common/web-address.js";
import { Badge } from "../../kit/badge.js";
import { Button, obstacleProps } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { openExternalLink } from "../../kit/external-link.js";
import { TickBox } from "../../kit/tick-box.js";
import { dayText } from "../../shell/dates.js";
import { useKeptState } from "../../shell/kept-state.js";
import { RemoveReviewCommentButton } from "../../shell/reviews/remove-buttons.js";
import { ReviewFileList } from "../../shell/reviews/review-file-list.js";
import { reviewStatusLabel } from "../../shell/reviews/review-texts.js";
import { useIsUnderWay, useUnderWay } from "../../shell/under-way.js";
import { originOf } from "./inbox-rules.js";
import { inbox, select } from "./inbox-state.js";
import { ReplyBox } from "./reply-box.js";
import {
  convertName,
  convertRequest,
  forgetRequest,
  refreshReviews,
  replyTo,
  requestWorkPrefix,
  setRequestStatus,
} from "./request-actions.js";

interface RequestRowProps {
  request: ReviewComment;
  displayName: string;
  /** Opens the design's card or the live site. Null if the design's board isn't on this machine. */
  onOpen: ((request: ReviewComment) => void) | null;
  /** Whether the user is still on this screen. */
  isShown: () => boolean;
}

/** Memoized, because there may be thousands. Each row renders again only if its request has changed. */
export const RequestRow = memo(function RequestRow(props: RequestRowProps) {
  // The memo compares props by identity, so it helps only if the caller passes the same `onOpen`
  // and `isShown` functions on each render.
  const { request, displayName, onOpen, isShown } = props;
  const { id, author_name: author, status, body, files, created_at: createdAt } = request;
  // Picks a boolean for this id instead of the whole set, so that selecting another request gives
  // the same result here.
  const isSelected = useKeptState(inbox, ({ selected }) => selected.has(id));
  // The check for an empty id keeps requests without one from all matching the same value and
  // opening their reply boxes together.
  const isReplying = useKeptState(inbox, ({ replyTo }) => replyTo === id && id !== "");
  const canMerge = id !== "";
  // Local to the row, so it is lost when the row is unmounted, for instance when its group is
  // collapsed.
  const [isUnfolded, unfold] = useState(false);
  // Show the whole text while the user is replying to it.
  const isWhole = isUnfolded || isReplying;
  const text = useRef<HTMLSpanElement>(null);
  // Measured only while the text is cut to two lines. The button to unfold appears if that hides
  // something, and is left out during a reply, when the text is whole anyway.
  const isLong = useIsCutOff(text, !isWhole);
  return (
    <div className="flex gap-3 py-3">
      <TickBox
        checked={isSelected && canMerge}
        disabled={!canMerge}
        title={canMerge ? "Select comment" : "This comment has no id and cannot be merged"}
        aria-label={canMerge ? "Select comment" : "This comment has no id and cannot be merged"}
        data-help="reviews#merge"
        onChange={({ target }) => select([id], target.checked)}
        className="mt-1"
      />
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <button
          type="button"
          onClick={() => onOpen?.(request)}
          {...(!onOpen && obstacleProps("Join this project to open the card"))}
          className="focus-inset -mx-1.5 flex flex-col gap-0.5 rounded-control px-1.5 py-0.5 text-left transition-colors not-aria-disabled:hover:bg-surface-2 aria-disabled:cursor-default"
        >
          <span className="flex w-full min-w-0 items-center gap-2">
            <span className="min-w-0 truncate font-medium">{author}</span>
            <Badge tone={status === "active" ? "accent" : "neutral"}>{reviewStatusLabel(status)}</Badge>
            <span className="digits ml-auto shrink-0 text-label text-faint">{dayText(createdAt)}</span>
          </span>
          <span
            ref={text}
            className={classNames(
              "max-w-[80ch] whitespace-pre-line wrap-anywhere",
              isWhole ? "block" : "line-clamp-2",
            )}
          >
            {body}
          </span>
          <span className="truncate text-label text-muted">{originOf(request, displayName)}</span>
        </button>
        {isLong && !isReplying && (
          <Button
            type="button"
            size="sm"
            variant="ghost"
            aria-expanded={isUnfolded}
            className="-ml-2.5 self-start"
            onClick={() => unfold(!isUnfolded)}
          >
            {isUnfolded ? "Show less" : "Show all of it"}
          </Button>
        )}
        <ReviewFileList files={files} onRemoved={refreshReviews} />
        <RequestActions request={request} isShown={isShown} />
        {isReplying && <ReplyBox request={request} />}
      </div>
    </div>
  );
});

/** Whether a shortened text has more lines than it shows. Keeps its value while the text isn't shortened. */
function useIsCutOff(text: RefObject<HTMLElement | null>, isShortened: boolean): boolean {
  const [isCutOff, setCutOff] = useState(false);
  // A layout effect runs before the browser paints, so the button to unfold doesn't pop in after
  // the text.
  useLayoutEffect(() => {
    const element = text.current;
    // At full height nothing is cut off, so measuring then would give false and take away "Show
    // less". Returning early keeps the last result.
    if (!element || !isShortened) return;
    const measure = () => setCutOff(element.scrollHeight > element.clientHeight);
    measure();
    // Measures again when the element's size changes, because a narrower column can wrap a text
    // that used to fit.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Runs on unmount and also when the text is unfolded, so the observer can't overwrite the kept
    // value.
    return () => observer.disconnect();
  }, [text, isShortened]);
  return isCutOff;
}

const BUSY = "Working…";

/**
 * Offers closing for an active request and reopening for any other status. Without an id, the
 * remove button is left out, while the buttons that act on the request get an obstacle that says
 * why.
 */
function RequestActions({ request, isShown }: Pick<RequestRowProps, "request" | "isShown">) {
  const { id, status, author_name: author } = request;
  // Converting is tracked under a name of its own, outside the prefix below. It therefore disables
  // only its own button, and the request can be answered or closed meanwhile.
  const isConverting = useIsUnderWay(convertName(id));
  // Holds the last part of the work's name: the kind of reply or the new status. Any such work
  // disables the close and reopen buttons, but only the one whose value matches shows the busy
  // text, such as "noted" for "Noted & close".
  const [running] = useUnderWay(requestWorkPrefix(id));
  const isReplying = useKeptState(inbox, ({ replyTo }) => replyTo === id && id !== "");
  // If this gives no address, the preview button isn't rendered.
  const preview = webAddress(request.page_url);
  // Completes the sentence with the verb of the button, as in "cannot be reopened". Null means
  // that nothing stands in the way.
  const obstacle = (verb: string) => (id ? null : `This comment has no id and cannot be ${verb}`);
  const button = { type: "button", variant: "ghost", size: "sm" } as const;
  return (
    <div data-help="reviews#actions" className="-ml-2.5 flex flex-wrap items-center gap-x-0.5 gap-y-1">
      <Button
        {...button}
        className="text-accent!"
        disabled={isConverting}
        obstacle={obstacle("converted")}
        onClick={() => convertRequest(request, isShown)}
      >
        {isConverting ? "Converting…" : "Convert to task"}
      </Button>
      {preview && (
        <Button {...button} title={`Open ${preview}`} onClick={() => void openExternalLink(preview)}>
          Preview
        </Button>
      )}
      <Button
        {...button}
        aria-expanded={isReplying}
        obstacle={obstacle("replied to")}
        onClick={() => inbox.change({ replyTo: isReplying ? null : id })}
      >
        Reply
      </Button>
      {status === "active" ? (
        <>
          <Button
            {...button}
            disabled={running !== undefined}
            obstacle={obstacle("replied to")}
            onClick={() => replyTo(request, "noted")}
          >
            {running === "noted" ? BUSY : "Noted & close"}
          </Button>
          <Button
            {...button}
            title="Resolve without replying"
            disabled={running !== undefined}
            obstacle={obstacle("closed")}
            onClick={() => setRequestStatus(request, "resolved")}
          >
            {running === "resolved" ? BUSY : "Close"}
          </Button>
        </>
      ) : (
        <Button
          {...button}
          title="Mark it Open again"
          disabled={running !== undefined}
          obstacle={obstacle("reopened")}
          onClick={() => setRequestStatus(request, "active")}
        >
          {running === "active" ? BUSY : "Reopen"}
        </Button>
      )}
      {id && <RemoveReviewCommentButton id={id} isPin author={author} onRemoved={() => forgetRequest(id)} />}
    </div>
  );
}
