import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import type { EntriesView } from "../projects/entries-view.js";

export interface EntryTexts {
  title: string;
  body: string;
}

/** Where an entry is edited: in a project's list, else in the brain log. */
export interface EntryPlace {
  project: string;
  view: EntriesView;
}

interface EntryDraft extends EntryTexts {
  place: EntryPlace | null;
}

/** Edits of the brain's entries that the dialog asks about before it closes. */
const drafts = new DraftKind<EntryDraft>("brain-entry");

/** The entry that was being edited in the brain log when another tab was opened. */
export function useEntryLeftInLog(): string | null {
  return useUnsavedEntry(({ place }) => !place)?.object ?? null;
}

/** The list with the entry that was being edited when another tab was opened. */
export function usePlaceLeft(project?: string): EntryPlace | null {
  const left = useUnsavedEntry(({ place }) => !!place && (!project || place.project === project));
  return left?.typed.place ?? null;
}

function useUnsavedEntry(fits: (typed: Partial<EntryDraft>) => boolean) {
  const [atStart] = useState(() => drafts.findUnsaved(fits));
  return atStart;
}

interface EntryEditorProps {
  id: string;
  stored: EntryTexts;
  place: EntryPlace | null;
  bodyLabel: string;
  bodyRows?: number;
  isBusy: boolean;
  /** Gets only what was changed. True once it is stored. */
  onSave: (changes: Partial<EntryTexts>) => Promise<boolean>;
  onClose: () => void;
}

export function useEntryDraft(id: string, stored: EntryTexts) {
  const isUsed = ({ title, body }: Partial<EntryDraft>) => title !== stored.title || body !== stored.body;
  const draft = useDraft(drafts, id, { ...stored, place: null }, { isUsed });
  return { ...draft, isChanged: isUsed(draft.value) };
}

export function EntryEditor(props: EntryEditorProps) {
  const { id, stored, place, bodyLabel, bodyRows = 6, isBusy, onSave, onClose } = props;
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
          onChange={(event) => draft.change({ title: event.target.value, place })}
        />
      </Field>
      <Field label={bodyLabel}>
        <Textarea
          rows={bodyRows}
          value={body}
          disabled={isBusy}
          onChange={(event) => draft.change({ body: event.target.value, place })}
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
