import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { confirmAndDiscard, DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { TickBox } from "../../kit/tick-box.js";

export interface CommentDraft {
  path: string;
  startLine: number;
  endLine: number;
  /** The text of these lines. */
  text: string;
  /** Only given for an existing comment. */
  id?: string;
  body?: string;
  suggestion?: string;
}

const typedComments = new DraftKind<{ body: string; suggests: boolean; suggestion: string }>("focus-comment");

/** Returns the name of the unsaved comment. A new comment is named after its lines. */
function draftName(sessionId: string, { id, path, startLine, endLine }: CommentDraft): string {
  return `${sessionId} ${id ?? `${path}:${startLine}-${endLine}`}`;
}

/** Deletes the unsaved text of a comment. Call this once the comment is stored. */
export function forgetTypedComment(sessionId: string, draft: CommentDraft): void {
  typedComments.entryOf(draftName(sessionId, draft)).discard();
}

interface ReviewCommentDialogProps {
  sessionId: string;
  draft: CommentDraft;
  isSaving: boolean;
  /** `suggestion` is null if there is none. */
  onSave: (body: string, suggestion: string | null) => void;
  onClose: () => void;
}

export function ReviewCommentDialog(props: ReviewCommentDialogProps) {
  const { sessionId, draft, isSaving, onSave, onClose } = props;
  const { id, path, startLine, endLine } = draft;
  const form = useDraft(typedComments, draftName(sessionId, draft), {
    body: draft.body ?? "",
    suggests: draft.suggestion !== undefined,
    suggestion: draft.suggestion ?? draft.text,
  });
  const { body, suggests, suggestion } = form.value;
  const lines = endLine > startLine ? `lines ${startLine}-${endLine}` : `line ${startLine}`;
  const canSave = !isSaving && (body.trim() !== "" || suggests);
  const save = () => onSave(body, suggests ? suggestion : null);
  const rows = Math.min(Math.max(suggestion.split("\n").length + 1, 3), 14);
  const cancel = async () => {
    if (await confirmAndDiscard(form)) onClose();
  };
  return (
    <Modal
      open
      title={`${id ? "Edit comment on" : "Comment on"} ${path}, ${lines}`}
      isBusy={isSaving}
      onClose={onClose}
      footer={
        <>
          {id && <UnsavedMark draft={form} labels={{ body: "Comment", suggestion: "Replacement" }} />}
          <Button type="button" variant="ghost" disabled={isSaving} onClick={() => void cancel()}>
            Cancel
          </Button>
          <Button type="button" variant="primary" disabled={!canSave} onClick={save}>
            {isSaving ? "Saving…" : "Save comment"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Field label="Comment" isLabelHidden>
          <Textarea
            autoFocus
            rows={4}
            maxLength={20_000}
            placeholder="What should Claude change, and why?"
            value={body}
            onChange={(event) => form.change({ body: event.target.value })}
            onKeyDown={(event) => {
              if (event.key === "Enter" && (event.ctrlKey || event.metaKey) && canSave) save();
            }}
          />
        </Field>
        <label className="flex items-center gap-2">
          <TickBox checked={suggests} onChange={(event) => form.change({ suggests: event.target.checked })} />
          Suggest a replacement for these lines
        </label>
        {suggests && (
          <Textarea
            aria-label="Replacement"
            rows={rows}
            spellCheck={false}
            value={suggestion}
            onChange={(event) => form.change({ suggestion: event.target.value })}
            className="font-mono"
          />
        )}
        <p className="text-label text-muted">
          Comments wait in the Review tray of the Changes tab until you send them to Claude.
        </p>
      </div>
    </Modal>
  );
}
