import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";

export interface EntryTexts {
  title: string;
  body: string;
}

/** Edits of the brain's entries that the dialog asks about before it closes. */
const drafts = new DraftKind<EntryTexts>();

interface EntryEditorProps {
  id: string;
  stored: EntryTexts;
  bodyLabel: string;
  bodyRows?: number;
  isBusy: boolean;
  /** Gets only what was changed. True once it is stored. */
  onSave: (changes: Partial<EntryTexts>) => Promise<boolean>;
  onClose: () => void;
}

export function useEntryDraft(id: string, stored: EntryTexts) {
  return useDraft(drafts, id, stored);
}

export function EntryEditor(props: EntryEditorProps) {
  const { id, stored, bodyLabel, bodyRows = 6, isBusy, onSave, onClose } = props;
  const draft = useEntryDraft(id, stored);
  const { title, body } = draft.value;
  const changes: Partial<EntryTexts> = {
    ...(title !== stored.title && { title }),
    ...(body !== stored.body && { body }),
  };
  const canSave = !isBusy && title.trim() !== "" && body.trim() !== "" && Object.keys(changes).length > 0;
  const save = async () => {
    if (!(await onSave(changes))) return;
    draft.discard();
    onClose();
  };
  return (
    <div className="flex flex-col gap-3">
      <Field label="Title">
        <Input
          autoFocus
          value={title}
          disabled={isBusy}
          onChange={(event) => draft.change({ title: event.target.value, body })}
        />
      </Field>
      <Field label={bodyLabel}>
        <Textarea
          rows={bodyRows}
          value={body}
          disabled={isBusy}
          onChange={(event) => draft.change({ title, body: event.target.value })}
        />
      </Field>
      <div className="flex gap-2">
        <Button type="button" size="sm" variant="primary" disabled={!canSave} onClick={() => void save()}>
          {isBusy ? "Saving…" : "Save"}
        </Button>
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={isBusy}
          onClick={() => {
            draft.discard();
            onClose();
          }}
        >
          Cancel
        </Button>
      </div>
    </div>
  );
}
