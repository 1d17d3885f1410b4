/*
 * Shows the text field and buttons for answering one request. The text is kept outside the
 * component under a key made from the request's id, so it survives when the box is unmounted.
 * Sending goes to `replyTo`, which reads the text by that key rather than receiving it from here.
 */
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { Button } from "../../kit/button.js";
import { Textarea } from "../../kit/input.js";
import { onSendKey } from "../../shell/send-text.js";
import { useUnderWay } from "../../shell/under-way.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { inbox } from "./inbox-state.js";
import { replyTo, requestWorkPrefix, unsentReplyKey } from "./request-actions.js";

/** Lets the user reply to a request. The text stays until it is sent or the user cancels. */
export function ReplyBox({ request }: { request: ReviewComment }) {
  const { id, author_name: author } = request;
  const textKey = unsentReplyKey(id);
  const typed = useUnsentText(textKey);
  // Gives what follows the prefix in the name of the running work, for example "send-close". Any
  // work under this request's prefix blocks sending, including a close or reopen started from the
  // row's buttons.
  const [running] = useUnderWay(requestWorkPrefix(id));
  // The send key checks this as well, because a disabled button doesn't stop the keyboard handler.
  const mayNotSend = !typed.trim() || running !== undefined;
  return (
    <div className="mt-1 flex max-w-[80ch] flex-col gap-2">
      <Textarea
        autoFocus
        rows={3}
        value={typed}
        placeholder={`Reply to ${author}…`}
        aria-label={`Reply to ${author}`}
        onChange={({ target }) => keepUnsentText(textKey, target.value)}
        onKeyDown={onSendKey(() => !mayNotSend && replyTo(request, "send"))}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          onClick={() => {
            // Closing the box alone would leave the text in the store, and it would be back the
            // next time the box opens.
            keepUnsentText(textKey, "");
            inbox.change({ replyTo: null });
          }}
        >
          Cancel
        </Button>
        <Button type="button" size="sm" disabled={mayNotSend} onClick={() => replyTo(request, "send")}>
          Send
        </Button>
        <Button type="button" size="sm" disabled={mayNotSend} onClick={() => replyTo(request, "send-close")}>
          {running === "send-close" ? "Working…" : "Send & close"}
        </Button>
      </div>
    </div>
  );
}
