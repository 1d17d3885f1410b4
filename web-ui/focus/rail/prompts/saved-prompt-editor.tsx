import { useState } from "react";
import type { FocusInjection, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { keepSession } from "../../session/session-cache.js";
import { promptDrafts } from "./prompt-drafts.js";
import { PromptImages } from "./prompt-images.js";

interface SavedPromptEditorProps {
  session: FocusSession;
  editing?: FocusInjection;
  /** For one that is made of something else. */
  initial?: { name: string; body: string };
  onClose: () => void;
}

export function SavedPromptEditor({ session, editing, initial, onClose }: SavedPromptEditorProps) {
  const sessionId = session.id;
  const object = `${sessionId} ${editing?.id ?? (initial ? `of ${initial.name}` : "new")}`;
  // As it is by now, and not as it was when the dialog opened.
  const stored = session.injections.find(({ id }) => id === editing?.id) ?? editing;
  const fields = {
    name: stored?.name ?? initial?.name ?? "",
    description: stored?.description ?? "",
    body: stored?.body ?? initial?.body ?? "",
    images: stored?.images ?? [],
  };
  const draft = useDraft(promptDrafts, object, fields);
  const { name, description, body, images } = draft.value;
  const [isUploading, setUploading] = useState(false);
  const onDone = (saved: FocusSession) => {
    keepSession(saved);
    draft.discard();
  };
  const add = useAction(rpc.focus.addInjection, { onDone });
  const update = useAction(rpc.focus.updateInjection, { onDone });
  const isSaving = add.isBusy || update.isBusy;
  const save = () => {
    const typed = promptDrafts.entryOf(object).edits.typed;
    const trimmed = { name: name.trim() };
    // Only what was touched: another window may have changed the rest.
    if (editing)
      update.run(
        { sessionId, injectionId: editing.id, patch: { ...typed, ...("name" in typed && trimmed) } },
        onClose,
      );
    else add.run({ sessionId, ...draft.value, ...trimmed }, onClose);
  };
  return (
    <Modal
      open
      size="lg"
      title={editing ? "Edit prompt" : "New prompt"}
      isBusy={isSaving}
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button
            type="button"
            variant="primary"
            disabled={isSaving || isUploading || name.trim() === ""}
            onClick={save}
          >
            {editing ? "Save changes" : "Save prompt"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <Field label="Name">
          <Input autoFocus value={name} onChange={(event) => draft.change({ name: event.target.value })} />
        </Field>
        <Field label="Description">
          <Input
            value={description}
            onChange={(event) => draft.change({ description: event.target.value })}
          />
        </Field>
        <Field label="Prompt" hint="Plain text; markdown passes straight through to the model.">
          <Textarea
            rows={8}
            value={body}
            onChange={(event) => draft.change({ body: event.target.value })}
            className="font-mono"
          />
        </Field>
        <Field
          label="Images"
          hint="Injected as file paths the session can read. Drop, pick, or paste (Ctrl/Cmd+V)."
        >
          <PromptImages
            sessionId={sessionId}
            images={images}
            // Several come one after another while this is drawn once.
            onChange={(change) =>
              draft.change({
                images: [...change(promptDrafts.entryOf(object).edits.typed.images ?? fields.images)],
              })
            }
            isUploading={isUploading}
            onUploading={setUploading}
          />
        </Field>
      </div>
    </Modal>
  );
}
