import { useState } from "react";
import type { FocusInjection, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { dropUnsentTexts, useTypedText } from "../../../shell/unsent-text.js";
import { keepSession } from "../../session/session-cache.js";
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
  // Closed by accident, it opens with what was typed.
  const place = `focus ${sessionId} prompt ${editing?.id ?? (initial ? `of ${initial.name}` : "new")} `;
  const [name, setName] = useTypedText(`${place}name`, editing?.name ?? initial?.name ?? "");
  const [description, setDescription] = useTypedText(`${place}description`, editing?.description ?? "");
  const [body, setBody] = useTypedText(`${place}body`, editing?.body ?? initial?.body ?? "");
  const [images, setImages] = useState<readonly string[]>(editing?.images ?? []);
  const [isUploading, setUploading] = useState(false);
  const onDone = (saved: FocusSession) => {
    dropUnsentTexts(place);
    keepSession(saved);
  };
  const add = useAction(rpc.focus.addInjection, { onDone });
  const update = useAction(rpc.focus.updateInjection, { onDone });
  const isSaving = add.isBusy || update.isBusy;
  const save = () => {
    const fields = { name: name.trim(), description, body, images: [...images] };
    if (editing) update.run({ sessionId, injectionId: editing.id, patch: fields }, onClose);
    else add.run({ sessionId, ...fields }, onClose);
  };
  return (
    <Modal
      open
      size="lg"
      title={editing ? "Edit prompt" : "New prompt"}
      isBusy={isSaving}
      onClose={onClose}
      footer={
        <Button
          type="button"
          variant="primary"
          disabled={isSaving || isUploading || name.trim() === ""}
          onClick={save}
        >
          {editing ? "Save changes" : "Save prompt"}
        </Button>
      }
    >
      <div className="flex flex-col gap-4">
        <Field label="Name">
          <Input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <Field label="Description">
          <Input value={description} onChange={(event) => setDescription(event.target.value)} />
        </Field>
        <Field label="Prompt" hint="Plain text; markdown passes straight through to the model.">
          <Textarea
            rows={8}
            value={body}
            onChange={(event) => setBody(event.target.value)}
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
            onChange={setImages}
            isUploading={isUploading}
            onUploading={setUploading}
          />
        </Field>
      </div>
    </Modal>
  );
}
