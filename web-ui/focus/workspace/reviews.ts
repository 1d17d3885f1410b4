import type { EditorView } from "@codemirror/view";
import { skipToken } from "@tanstack/react-query";
import { useMemo, useRef, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";
import type { ReviewBundle } from "../editor/review-comments.js";
import { collapseSelection, selectionLines } from "../editor/selection-lines.js";
import { type CommentDraft, forgetTypedComment } from "./review-comment-dialog.js";
import type { Workspace } from "./workspace.js";

type Comments = RpcOutputs["focus"]["review"]["list"];

const NONE: ReviewBundle["comments"] = [];

/** Returns the review comments for the lines of each file, and the dialog for writing them. */
export function useReviews(
  sessionId: string,
  folder: string,
  workspace: Workspace,
  locked: ReadonlySet<string>,
) {
  const { data } = rpc.focus.review.list.useQuery(folder ? { sessionId } : skipToken);
  const [draft, setDraft] = useState<(CommentDraft & { view?: EditorView }) | null>(null);
  const byPath = useMemo(() => groupByPath(data ?? []), [data]);
  const refresh = () => pageCache.focus.review.list.invalidate({ sessionId });
  const onFailed = (error: unknown) => {
    showToast(`Could not save the comment: ${errorSentence(error)}`, "error");
    void refresh();
  };
  /**
   * The comment that is being saved. Its unsaved text is deleted after that, even if the user has left the screen by
   * then.
   */
  const saved = useRef<CommentDraft>(null);
  const onDone = () => {
    if (saved.current) forgetTypedComment(sessionId, saved.current);
    return refresh();
  };
  const add = useAction(rpc.focus.review.add, { onDone, onFailed });
  const update = useAction(rpc.focus.review.update, { onDone, onFailed });

  const isDirty = (path: string) => workspace.buffers.bufferOf(path)?.isDirty() ?? false;
  const remove = async (id: string) => {
    try {
      await server.focus.review.delete.mutate({ sessionId, id });
    } catch (error) {
      showToast(`Could not delete the comment: ${errorSentence(error)}`, "error");
    }
    await refresh();
  };
  const apply = async (path: string, id: string) => {
    if (isDirty(path)) {
      showToast("Save or discard your edits to this file before applying a suggestion.", "error");
      return;
    }
    if (locked.has(path)) {
      showToast("Claude is working on this file; apply the suggestion when the turn ends.", "info");
      return;
    }
    const record = workspace.buffers.bufferOf(path)?.record;
    if (record?.kind !== "text") return;
    try {
      await server.focus.review.applySuggestion.mutate({ sessionId, id, baseHash: record.hash });
    } catch (error) {
      showToast(`Could not apply the suggestion: ${errorSentence(error)}`, "error");
    }
    await refresh();
  };
  const reviewFor = (path: string): ReviewBundle => ({
    comments: byPath.get(path) ?? NONE,
    handlers: {
      onComment: (view) => {
        if (isDirty(path)) {
          const sentence = "Save this file before commenting, so the comment lands on the lines you chose.";
          showToast(sentence, "info");
        } else setDraft({ path, ...selectionLines(view.state), view });
      },
      onEdit: (id) => {
        const comment = byPath.get(path)?.find((each) => each.id === id);
        if (comment) setDraft({ ...comment, path, text: "" });
      },
      onDelete: (id) => void remove(id),
      onApply: (id) => void apply(path, id),
    },
  });
  const save = (commented: NonNullable<typeof draft>, body: string, suggestion: string | null) => {
    const { id, path, startLine, endLine, view } = commented;
    saved.current = commented;
    const close = () => {
      setDraft(null);
      if (view) collapseSelection(view);
    };
    if (id) update.run({ sessionId, id, body, suggestion }, close);
    else {
      const comment = { path, startLine, endLine, body, ...(suggestion !== null && { suggestion }) };
      add.run({ sessionId, ...comment }, close);
    }
  };
  const edited = byPath.get(draft?.path ?? "")?.find(({ id }) => id === draft?.id);
  return {
    reviewFor,
    dialog: draft && {
      sessionId,
      draft: { ...draft, ...edited },
      isSaving: add.isBusy || update.isBusy,
      onSave: (body: string, suggestion: string | null) => save(draft, body, suggestion),
      onClose: () => setDraft(null),
    },
  };
}

/** Leaves out comments whose lines no longer exist. They are only shown in the list of all comments. */
function groupByPath(comments: Comments): ReadonlyMap<string, Comments> {
  const groups = new Map<string, Comments>();
  for (const comment of comments) {
    if (!comment.outdated) groups.set(comment.path, [...(groups.get(comment.path) ?? []), comment]);
  }
  return groups;
}
