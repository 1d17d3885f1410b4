/*
 * Edits a saved prompt or creates a new one in a dialog. What the user types goes into a draft
 * that is kept outside the component and laid over the stored values, so the fields show the
 * draft's merged value. Saving sends the whole prompt if it is new, but only the changed fields if
 * it exists, then puts the session from the answer into the cache and closes the dialog. Pictures
 * are uploaded while the dialog is open, and their paths join the draft like any other field.
 */
import { useState } from "react";
import type { FocusInjection, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { keepSession } from "../../session/session-cache.js";
import { promptDrafts } from "./prompt-drafts.js";
import { PromptImages } from "./prompt-images.js";

type PromptFields = Pick<FocusInjection, "name" | "description" | "body" | "images">;

/**
 * A patch without a name is returned as it is, so that an untouched name isn't added to the
 * changes.
 */
const withTrimmedName = (patch: Partial<PromptFields>) =>
  patch.name === undefined ? patch : { ...patch, name: patch.name.trim() };

interface SavedPromptEditorProps {
  session: FocusSession;
  /**
   * The prompt to change. Without it, saving creates a new prompt.
   */
  editing?: FocusInjection;
  /** The content of a new prompt that is created from a clip. */
  initial?: { id: string; name: string; body: string };
  onClose: () => void;
}

export function SavedPromptEditor({ session, editing, initial, onClose }: SavedPromptEditorProps) {
  const sessionId = session.id;
  // Use the current prompt, because it may have been changed elsewhere since the editor opened.
  const prompt = session.injections.find(({ id }) => id === editing?.id) ?? editing;
  // What the draft is compared with. The stored prompt comes first, then the content from a clip,
  // then empty values, so a new prompt from a clip starts with the clip's name and body but no
  // description or images.
  const stored: PromptFields = {
    name: prompt?.name ?? initial?.name ?? "",
    description: prompt?.description ?? "",
    body: prompt?.body ?? initial?.body ?? "",
    images: prompt?.images ?? [],
  };
  // The name under which unsaved text is kept, so that it is still there if the editor was closed by accident.
  const object = `${sessionId} ${editing?.id ?? (initial ? `of ${initial.id}` : "new")}`;
  const draft = useDraft(promptDrafts, object, stored);
  const { name, description, body, images } = draft.value;
  // Blocks the save button during an upload, because a picture's path enters the draft only when
  // its upload has ended and would be missing from the saved prompt.
  const [isUploading, setUploading] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    try {
      await draft.save(async (patch, began) => {
        // A new prompt is sent in full, because the server has nothing to apply a patch to. For an
        // existing one the patch leaves out untouched fields, so a change made to them elsewhere
        // isn't overwritten. If nothing was changed, no call is made and the dialog just closes.
        if (!editing) {
          const fields = { ...draft.value, name: name.trim() };
          keepSession(await server.focus.addInjection.mutate({ sessionId, ...fields }));
        } else if (draft.isChanged) {
          const input = { sessionId, injectionId: editing.id, patch: withTrimmedName(patch), began };
          keepSession(await server.focus.updateInjection.mutate(input));
        }
      });
      // Reached only when the save went through. After an error the dialog stays open with the
      // text in it, and the user can try again.
      onClose();
    } catch (error) {
      showToast(errorSentence(error), "error");
    } finally {
      setSaving(false);
    }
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
          <UnsavedMark draft={draft} labels={{ body: "Prompt" }} />
          <Button
            type="button"
            variant="primary"
            disabled={isSaving || isUploading || name.trim() === ""}
            onClick={() => void save()}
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
            onChange={(change) => {
              // Add to the latest list, because the editor may have rendered again or be closed by the time an upload
              // ends.
              const now = promptDrafts.entryOf(object).edits.typed.images ?? stored.images;
              // Suppose two pictures are uploaded in one go, starting from an empty list. The
              // first makes it [a], and the second reads [a] here and makes it [a, b]. With the
              // `images` of the render that began the upload, the second would make it [b]. The
              // stored images are used as long as the draft has no list of its own.
              draft.change({ images: [...change(now)] });
            }}
            isUploading={isUploading}
            onUploading={setUploading}
          />
        </Field>
      </div>
    </Modal>
  );
}
