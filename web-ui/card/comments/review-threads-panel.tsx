import { useEffect, useMemo, useState } from "react";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { groupReviewThreads, type ReviewThread } from "../../../common/reviews/threads.js";
import { appearLate } from "../../kit/appear-late.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { callStart, useIsStarting } from "../../shell/cards/start-card.js";
import { pageCache } from "../../shell/page-cache.js";
import { sendText } from "../../shell/send-text.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { keepUnsentText } from "../../shell/unsent-text.js";
import type { ReviewThreadsPanelProps } from "../card-props.js";
import { FailedRead } from "../failed-read.js";
import { ReviewThreadRow } from "./review-thread-row.js";
import { countNew, markSeen, type ReviewedDesign, readSeenMarker } from "./seen-marker.js";
import { unsentRepliesPrefix } from "./unsent-keys.js";

const POLL_MS = 10_000;

/**
 * Shows clients' comments on a published design, and lets the user reply, resolve them or have an agent apply them.
 * Each version has its own threads.
 */
export function ReviewThreadsPanel(props: ReviewThreadsPanelProps) {
  const { designCardId } = props;
  const [chosen, choose] = useState<number | null>(null);
  const version = chosen ?? props.version;
  return (
    <>
      <Versions {...props} shown={version} onShow={(one) => choose(one === props.version ? null : one)} />
      <VersionThreads key={`${designCardId} ${version}`} {...props} version={version} />
    </>
  );
}

interface VersionsProps extends Pick<ReviewThreadsPanelProps, "designCardId" | "version"> {
  shown: number;
  onShow: (version: number) => void;
}

/** Lets the user choose a version of the design, because clients keep commenting on the version that they have open. */
function Versions({ designCardId, version, shown, onShow }: VersionsProps) {
  const open = rpc.review.inbox.useQuery(undefined, cloudRead).data;
  // The clients' requests, including closed ones. Only loaded when the user asks for them, because there can be many.
  const all = rpc.review.inbox.useQuery({ status: "all" }, { ...cloudRead, enabled: false });
  const versionsIn = (requests: readonly ReviewComment[] = []) =>
    requests.flatMap((request) => (request.design_card_id === designCardId ? [request.version] : []));
  const opened = versionsIn(open);
  const versions = [...new Set([version, ...opened, ...versionsIn(all.data)])].sort((a, b) => b - a);
  if (version === 1 && versions.length === 1) return null;
  const nameOf = (one: number) => {
    const count = opened.filter((other) => other === one).length;
    return `v${one}${count > 0 ? ` · ${count} open` : ""}`;
  };
  const check = async () => {
    const { error } = await all.refetch();
    if (error) showToast(errorSentence(error), "error");
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: browsers don't lay out a fieldset as a row.
    <div role="group" aria-label="Version" className="mb-4 flex flex-wrap items-center gap-2">
      {versions.map((one) => (
        <Button key={one} type="button" size="sm" aria-pressed={one === shown} onClick={() => onShow(one)}>
          {nameOf(one)}
        </Button>
      ))}
      {!all.data && (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={all.isFetching}
          onClick={() => void check()}
        >
          {all.isFetching ? "Loading…" : "All versions"}
        </Button>
      )}
      {all.data && versions.length === 1 && <p className="text-muted">Other versions have no comments.</p>}
    </div>
  );
}

function VersionThreads({ clientSlug, onApplied, ...design }: ReviewThreadsPanelProps) {
  const { version } = design;
  const query = rpc.review.comments.useQuery(design, { refetchInterval: POLL_MS });
  const { data: comments, refetch } = query;
  const failure = useReadFailure(query);
  const threads = useMemo(() => groupReviewThreads(comments ?? []), [comments]);
  const newCount = useNewCount(design, comments);
  const [selected, select] = useState<ReadonlySet<string>>(new Set());
  /** The thread that has the focus. Even if its status changes, it stays in the same list until the focus leaves it. */
  const [inUse, use] = useState<{ id: string; isActive: boolean } | null>(null);
  const mark = (id: string, isSelected: boolean) =>
    select((before) => {
      const after = new Set(before);
      if (isSelected) after.add(id);
      else after.delete(id);
      return after;
    });

  const isApplying = useIsStarting(design.designCardId);
  const isShown = useIsShown();
  const apply = async () => {
    const card = { slug: design.projectSlug, cardId: design.designCardId };
    const start = () => server.review.applyThreads.mutate({ ...design, threadIds }, longCall);
    const applied = await callStart(card, start, {
      onFailed: (error) => showToast(`Apply failed: ${errorSentence(error)}`, "error"),
    });
    if (!applied) return;
    showToast(`Started a revision session for ${counted(applied.threadCount, "thread")}.`, "success");
    select((now) => new Set([...now].filter((id) => !threadIds.includes(id))));
    if (isShown()) onApplied();
  };
  const setStatus = useAction(rpc.review.resolveThread, {
    onDone: () => refresh(design),
    onFailed: (error) => showToast(`Update failed: ${errorSentence(error)}`, "error"),
  });
  const replying = `${unsentRepliesPrefix({ slug: design.projectSlug, cardId: design.designCardId })}${version}`;
  const isReplying = useIsUnderWay(replying);
  const replyKeyOf = (rootId: string) => `${replying} ${rootId}`;

  if (!comments && !failure) {
    return (
      <p className={`flex items-center gap-2 text-muted ${appearLate}`}>
        <Spinner /> Loading feedback threads...
      </p>
    );
  }
  const failed = <FailedRead text={failure} onTryAgain={refetch} />;
  if (threads.length === 0) {
    return failure ? (
      failed
    ) : (
      <p className="text-muted">{`No client feedback threads yet on v${version}.`}</p>
    );
  }

  const isActive = ({ root }: ReviewThread) => root.status === "active";
  const isInActive = (thread: ReviewThread) =>
    inUse?.id === thread.root.id ? inUse.isActive : isActive(thread);
  // Leave out threads that a colleague has resolved or removed, because they can't be applied.
  const threadIds = threads.filter(isActive).flatMap(({ root }) => (selected.has(root.id) ? [root.id] : []));
  const row = (thread: ReviewThread) => {
    const { id } = thread.root;
    return (
      <li
        key={id}
        onFocus={() => inUse?.id !== id && use({ id, isActive: isActive(thread) })}
        onBlur={({ currentTarget, relatedTarget }) => {
          if (!currentTarget.contains(relatedTarget)) use(null);
        }}
      >
        <ReviewThreadRow
          thread={thread}
          isSelected={selected.has(id)}
          onSelect={(isSelected) => mark(id, isSelected)}
          replyKey={replyKeyOf(id)}
          isReplying={isReplying}
          onReply={(typed) =>
            void sendText({
              name: replying,
              textKey: replyKeyOf(id),
              typed,
              failure: "Reply failed",
              send: async (body) => {
                // Use the thread's own client, because an earlier version may have been for another one.
                const client = thread.root.client_slug || clientSlug;
                await server.review.reply.mutate({ ...design, clientSlug: client, body, threadRootId: id });
                void refresh(design);
              },
            })
          }
          isChangingStatus={setStatus.isBusy}
          onStatus={(status) => setStatus.run({ ...design, id, status })}
          onRemoved={(comment) => {
            if (comment.id === id) {
              mark(id, false);
              keepUnsentText(replyKeyOf(id), "");
            }
            return refresh(design);
          }}
          onFileRemoved={() => refresh(design)}
        />
      </li>
    );
  };
  return (
    <div className="flex flex-col gap-6">
      {failed}
      <div className="sticky top-0 z-1 -mt-5 flex min-h-12 items-center gap-3 border-b border-hairline bg-bg py-2">
        {newCount > 0 && <Badge tone="accent">{`${newCount} new`}</Badge>}
        <p className="digits min-w-0 flex-1 text-muted">
          {threadIds.length > 0
            ? `${counted(threadIds.length, "thread")} selected`
            : "Select active threads to apply with Claude."}
        </p>
        <Button
          type="button"
          variant="primary"
          size="sm"
          disabled={threadIds.length === 0 || isApplying}
          onClick={() => void apply()}
        >
          {isApplying ? "Starting..." : "Apply with Claude"}
        </Button>
      </div>
      <Threads title="Active" empty="No active threads." rows={threads.filter(isInActive).map(row)} />
      <Threads
        title="Resolved"
        empty="No resolved threads."
        rows={threads.filter((thread) => !isInActive(thread)).map(row)}
      />
    </div>
  );
}

function Threads({ title, empty, rows }: { title: string; empty: string; rows: React.ReactNode[] }) {
  return (
    <section aria-label={title}>
      <h2 className="digits text-title">{`${title} (${rows.length})`}</h2>
      {rows.length > 0 ? (
        <ul className="divide-y divide-hairline">{rows}</ul>
      ) : (
        <p className="mt-1 text-muted">{empty}</p>
      )}
    </section>
  );
}

/**
 * Returns the number of the client's comments since the last visit. They count as new until the user leaves the panel.
 */
function useNewCount(design: ReviewedDesign, comments: readonly ReviewComment[] | undefined): number {
  const [marker] = useState(() => readSeenMarker(design));
  const { projectSlug, designCardId, version } = design;
  useEffect(() => {
    if (comments) markSeen({ projectSlug, designCardId, version }, comments);
  }, [projectSlug, designCardId, version, comments]);
  return countNew(comments ?? [], marker);
}

function refresh(design: ReviewedDesign) {
  return Promise.all([pageCache.review.comments.invalidate(design), pageCache.review.inbox.invalidate()]);
}
