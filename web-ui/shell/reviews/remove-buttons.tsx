/*
 * Renders the trash buttons that remove a comment, a reply or a single file from a review. The two
 * exported buttons only choose the wording and the procedure, and the private button they share
 * does the rest. A click asks for confirmation, a yes calls the procedure with the id, and success
 * shows a toast and then runs the caller's callback. No list is changed here, so refreshing the
 * view is up to that callback.
 */
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";

interface Removal {
  id: string;
  /** What is removed. It follows the word "Remove". */
  name: string;
  question: string;
  /**
   * Both procedures are called with nothing but an id, which is why one button can serve them.
   */
  procedure: typeof rpc.review.takeDown | typeof rpc.review.removeFile;
  onRemoved: () => unknown;
}

function RemoveButton({ id, name, question, procedure, onRemoved }: Removal) {
  const remove = useAction(procedure, {
    failureText: "Couldn't remove it",
    onDone: () => {
      showToast("Removed.", "success");
      // Hands the callback's result to `useAction`, so that a promise from a reload isn't dropped
      // here.
      return onRemoved();
    },
  });
  const ask = async () => {
    const options = { title: "Remove", confirmLabel: "Remove", danger: true };
    // Declining the question ends here, before any request is sent.
    if (await confirmDialog(question, options)) remove.run({ id });
  };
  const label = `Remove ${name}`;
  return (
    <IconButton label={label} size="sm" disabled={remove.isBusy} onClick={() => void ask()}>
      <Icon name="trash" className="size-3" />
    </IconButton>
  );
}

export interface RemoveReviewCommentButtonProps {
  id: string;
  /** Whether the comment starts a thread, which is removed with it. */
  isPin: boolean;
  author: string;
  onRemoved: () => unknown;
}

export function RemoveReviewCommentButton({ id, isPin, author, onRemoved }: RemoveReviewCommentButtonProps) {
  // Removing a pin takes its whole thread along, so its question has to mention the replies too.
  const question = isPin
    ? "Remove this comment, its replies and every file on them? Reviewers stop seeing them, and the files are deleted for good."
    : "Remove this reply and its files? Reviewers stop seeing it, and the files are deleted for good.";
  return (
    <RemoveButton
      id={id}
      name={`${isPin ? "comment" : "reply"} by ${author}`}
      question={question}
      procedure={rpc.review.takeDown}
      onRemoved={onRemoved}
    />
  );
}

export interface RemoveReviewFileButtonProps {
  id: string;
  name: string;
  onRemoved: () => unknown;
}

export function RemoveReviewFileButton({ id, name, onRemoved }: RemoveReviewFileButtonProps) {
  return (
    <RemoveButton
      id={id}
      name={name}
      question={`Remove ${name}? The file is deleted for good. Its comment stays.`}
      procedure={rpc.review.removeFile}
      onRemoved={onRemoved}
    />
  );
}
