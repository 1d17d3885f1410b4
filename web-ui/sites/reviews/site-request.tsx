/*
 * Draws one thread from a live site: the request with its status, files and details, followed by
 * its replies in the given order. Everything shown comes from the props, and no copy of the thread
 * is kept here. Changing the status, removing a comment or removing a file therefore ends with
 * `refreshReviews`, which has to bring in the new data.
 */
import { memo, type ReactNode } from "react";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import type { ReviewThread } from "../../../common/reviews/threads.js";
import { webAddress } from "../../../common/web-address.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { dayTimeText } from "../../shell/dates.js";
import { RemoveReviewCommentButton } from "../../shell/reviews/remove-buttons.js";
import { ReviewFileList } from "../../shell/reviews/review-file-list.js";
import {
  describeReviewLocation,
  formatViewport,
  reviewStatusLabel,
} from "../../shell/reviews/review-texts.js";
import { refreshReviews } from "./request-actions.js";

/** Shows a request on a live site, with its replies and the spot where it was made. */
export const SiteRequest = memo(function SiteRequest({ root, replies }: ReviewThread) {
  // The ID can be empty. Then there is no button to remove the request and the status buttons are
  // disabled, because those calls need an ID.
  const { id, body, files, author_name: author } = root;
  return (
    <article aria-label={`Request by ${author}`} className="flex flex-col gap-3 py-5">
      <div className="flex items-start gap-3">
        <p className="max-w-[70ch] min-w-0 flex-1 whitespace-pre-wrap wrap-anywhere">{body}</p>
        <StatusSwitch request={root} />
        {id && <RemoveReviewCommentButton id={id} isPin author={author} onRemoved={refreshReviews} />}
      </div>
      <ReviewFileList files={files} onRemoved={refreshReviews} />
      <Facts request={root} />
      {replies.length > 0 && (
        <ul className="flex flex-col gap-3 border-l border-hairline-strong pl-4">
          {replies.map((reply) => (
            <li key={reply.id}>
              <Reply reply={reply} />
            </li>
          ))}
        </ul>
      )}
    </article>
  );
});

/**
 * Both the order of the buttons and the values sent to the server. `as const` keeps the exact
 * strings as types.
 */
const STATUSES = ["active", "resolved"] as const;

/**
 * Shows the status from the request and not the last click, so the pressed button changes only
 * when new data arrives. Pressing the current status sends nothing.
 */
function StatusSwitch({ request: { id, status } }: { request: ReviewComment }) {
  // While the call is running, `isBusy` disables both buttons, so that two changes can't overlap.
  const resolve = useAction(rpc.review.resolve, {
    failureText: "Couldn't change the status",
    onDone: refreshReviews,
  });
  return (
    // biome-ignore lint/a11y/useSemanticElements: browsers don't lay out a fieldset as a row.
    <div role="group" aria-label="Status" title="Status" className="ml-auto flex shrink-0 gap-1">
      {STATUSES.map((choice) => (
        <Button
          key={choice}
          type="button"
          size="sm"
          aria-pressed={status === choice}
          disabled={resolve.isBusy || !id}
          onClick={() => status !== choice && resolve.run({ id, status: choice })}
        >
          {reviewStatusLabel(choice)}
        </Button>
      ))}
    </div>
  );
}

/**
 * Lists where, when and by whom the request was made. Missing values get a text such as "Unknown"
 * or "Not given" where the code provides one.
 */
function Facts({ request }: { request: ReviewComment }) {
  const { page_url: page, author_name, author_email, loc_selector, viewport_w, viewport_h } = request;
  // Only an address that `webAddress` accepts becomes a link. Otherwise the page is shown as plain
  // text just as it was stored, or as "Unknown" if it is empty.
  const address = webAddress(page);
  return (
    <dl className="grid grid-cols-[repeat(auto-fit,minmax(min(15rem,100%),1fr))] gap-x-6 gap-y-1 text-label">
      <Fact term="Page">
        {address ? (
          <ExternalLink href={address} className="sentence-link">
            {address}
          </ExternalLink>
        ) : (
          page || "Unknown"
        )}
      </Fact>
      <Fact term="Location">
        <span title={loc_selector}>{describeReviewLocation(request)}</span>
      </Fact>
      <Fact term="Name">{author_name}</Fact>
      <Fact term="Email">{author_email || "Not given"}</Fact>
      <Fact term="Submitted">{timeOf(request)}</Fact>
      <Fact term="Viewport">{formatViewport(viewport_w, viewport_h)}</Fact>
    </dl>
  );
}

/**
 * The `div` keeps a term and its value together in one cell of the grid. HTML allows it as a
 * wrapper inside a `dl`.
 */
function Fact({ term, children }: { term: string; children: ReactNode }) {
  return (
    <div className="flex min-w-0 gap-2">
      <dt className="w-16 shrink-0 text-faint">{term}</dt>
      <dd className="min-w-0 text-muted wrap-anywhere">{children}</dd>
    </div>
  );
}

/**
 * Unlike the request itself, a reply is removed with `isPin` set to false, and it has no status or
 * location of its own here. The badge marks replies from the team, so that they can be told apart
 * from those of clients.
 */
function Reply({ reply }: { reply: ReviewComment }) {
  const { id, author_name: author, author_kind, body, files } = reply;
  return (
    <div>
      <div className="flex min-h-6 items-center gap-2">
        <span className="min-w-0 truncate font-medium">{author}</span>
        {author_kind === "team" && <Badge>Team</Badge>}
        <span className="digits shrink-0 text-label text-faint">{` · ${timeOf(reply)}`}</span>
        {id && (
          <span className="-my-1 ml-auto">
            <RemoveReviewCommentButton id={id} isPin={false} author={author} onRemoved={refreshReviews} />
          </span>
        )}
      </div>
      <p className="max-w-[70ch] whitespace-pre-wrap text-muted wrap-anywhere">{body}</p>
      <ReviewFileList files={files} onRemoved={refreshReviews} />
    </div>
  );
}

/**
 * Uses `||` and not `??`, so that an empty text also becomes "Unknown".
 */
function timeOf({ created_at }: ReviewComment): string {
  return dayTimeText(created_at) || "Unknown";
}
