import { useId, useRef } from "react";
import { isCloudEnabled } from "../../../common/cloud-enabled.js";
import { appearLate } from "../../kit/appear-late.js";
import { Button } from "../../kit/button.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Textarea } from "../../kit/input.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { CloudOff } from "../../shell/cloud-off.js";
import { useMyCloudName } from "../../shell/cloud-user.js";
import { commandKey } from "../../shell/machine-texts.js";
import { pageCache } from "../../shell/page-cache.js";
import { onSendKey, sendText } from "../../shell/send-text.js";
import { useIsUnderWay } from "../../shell/under-way.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import type { CardSectionProps } from "../card-props.js";
import { FailedRead } from "../failed-read.js";
import { CommentRow } from "./comment-row.js";
import { unsentCommentKey } from "./unsent-keys.js";

const POLL_MS = 30_000;

const refresh = (card: CardSectionProps) => pageCache.board.listComments.invalidate(card);

/** The team's comments on a card. Everybody in the organization can read them. */
export function CardComments({ slug, cardId }: CardSectionProps) {
  const query = rpc.board.listComments.useQuery({ slug, cardId }, { refetchInterval: POLL_MS });
  const { data: comments, refetch } = query;
  const failure = useReadFailure(query);
  const headingId = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div role="group" aria-labelledby={headingId} className="flex flex-col gap-4">
      <h2 id={headingId} className="text-title">
        {"Comments"}
        {!!comments?.length && <span className="digits ml-2 text-muted">{comments.length}</span>}
      </h2>
      <FailedRead text={failure} onTryAgain={refetch} />
      {!comments && !failure && <p className={`text-muted ${appearLate}`}>Loading...</p>}
      {comments?.length === 0 && <p className="text-muted">No comments yet.</p>}
      {!!comments?.length && (
        <ul className="flex flex-col gap-4">
          {comments.map((comment) => (
            <li key={comment.id}>
              <CommentRow
                comment={comment}
                action={<DeleteButton slug={slug} cardId={cardId} commentId={comment.id} />}
              />
            </li>
          ))}
        </ul>
      )}
      <Composer slug={slug} cardId={cardId} />
    </div>
  );
}

function DeleteButton({ commentId, ...card }: CardSectionProps & { commentId: number }) {
  const remove = useAction(rpc.board.deleteComment, {
    onDone: () => refresh(card),
    onFailed: (error) => showToast(`Delete failed: ${errorSentence(error)}`, "error"),
  });
  const ask = async () => {
    if (
      await confirmDialog("Delete this comment?", {
        title: "Delete comment",
        confirmLabel: "Delete",
        danger: true,
      })
    )
      remove.run({ ...card, commentId });
  };
  const label = "Delete (only your own comments)";
  return (
    <IconButton label={label} size="sm" disabled={remove.isBusy} onClick={() => void ask()}>
      <Icon name="close" className="size-3" />
    </IconButton>
  );
}

function Composer({ slug, cardId }: CardSectionProps) {
  const textKey = unsentCommentKey({ slug, cardId });
  const typed = useUnsentText(textKey);
  const isSending = useIsUnderWay(textKey);
  const field = useRef<HTMLTextAreaElement>(null);
  const authorName = useMyCloudName() || undefined;
  const config = rpc.config.get.useQuery().data;
  const isCloudOff = config !== undefined && !isCloudEnabled(config);
  const submit = () =>
    void sendText({
      name: textKey,
      textKey,
      typed,
      failure: "Comment failed",
      send: async (body) => {
        await server.board.addComment.mutate({ slug, cardId, body, authorName });
        void refresh({ slug, cardId });
      },
    });
  return (
    <div className="flex flex-col gap-2 border-t border-hairline pt-4">
      {isCloudOff ? (
        <p className="text-label text-muted">
          <CloudOff>
            Voxbury sync is off, so comments can't be saved. Enable it in Settings → Connections → Voxbury, or
            use the card's notes.
          </CloudOff>
        </p>
      ) : (
        !authorName && (
          <p className="text-label text-warn">
            Your name has not loaded from Quellan yet. Teammates may see this comment without your name.
          </p>
        )
      )}
      <Textarea
        ref={field}
        rows={3}
        value={typed}
        placeholder={`Add a comment... (${commandKey()}+Enter to send)`}
        aria-label="Add a comment"
        onChange={(event) => keepUnsentText(textKey, event.target.value)}
        onKeyDown={onSendKey(submit)}
      />
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <p className="text-label text-faint">
          Comments live on Voxbury and are visible to every team member.
        </p>
        <Button
          type="button"
          variant="primary"
          size="sm"
          disabled={isSending || !typed.trim()}
          onClick={() => {
            // Move the focus back to the field, because sending empties the field and so disables this button.
            field.current?.focus();
            submit();
          }}
        >
          {isSending ? "Sending..." : "Comment"}
        </Button>
      </div>
    </div>
  );
}
