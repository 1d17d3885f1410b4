import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { confirmAndDiscard, DraftKind } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { longCall, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { invalidateBrainViews, mutationErrorText } from "../changes.js";
import type { EntriesView } from "../projects/entries-view.js";

export interface EntryTexts {
  title: string;
  body: string;
}

/** The project's list in which an entry is edited. An entry that is edited in the brain log has none. */
export interface EntryListState {
  project: string;
  view: EntriesView;
}

interface EntryDraft extends EntryTexts {
  place: EntryListState | null;
}

/** Unsaved edits of the brain's entries. The dialog asks about them before it closes. */
const drafts = new DraftKind<EntryDraft>("brain-entry");

/**
 * Returns the id of the entry that was being edited in the brain log when the user opened another tab. Null if there is
 * none.
 */
export function useUnsavedLogEdit(): string | null {
  return useUnsavedEntry(({ place: listState }) => !listState)?.object ?? null;
}

/**
 * Returns the project's list in which an entry was being edited when the user opened another tab. Null if there is
 * none.
 */
export function useUnsavedListEdit(project?: string): EntryListState | null {
  const left = useUnsavedEntry(
    ({ place: listState }) => !!listState && (!project || listState.project === project),
  );
  return left?.typed.place ?? null;
}

function useUnsavedEntry(fits: (typed: Partial<EntryDraft>) => boolean) {
  const [atStart] = useState(() => drafts.findUnsaved(fits));
  return atStart;
}

interface EntryEditorProps {
  id: string;
  stored: EntryTexts;
  place: EntryListState | null;
  /** The slug of the project or client brain that the entry belongs to. */
  brain: string | null;
  bodyLabel: string;
  bodyRows?: number;
  isBusy: boolean;
  onBusy: (isBusy: boolean) => void;
  onClose: () => void;
}

export function useEntryDraft(id: string, stored: EntryTexts) {
  const isUsed = ({ title, body }: Partial<EntryDraft>) => title !== stored.title || body !== stored.body;
  const draft = useDraft(drafts, id, { ...stored, place: null }, { isUsed });
  return { ...draft, isChanged: isUsed(draft.value) };
}

const textsOf = ({ title, body }: Partial<EntryDraft>): Partial<EntryTexts> => ({
  ...(title !== undefined && { title }),
  ...(body !== undefined && { body }),
});

export function EntryEditor(props: EntryEditorProps) {
  const { id, stored, place: listState, brain, bodyLabel, bodyRows = 6, isBusy, onBusy, onClose } = props;
  const draft = useEntryDraft(id, stored);
  const { title, body } = draft.value;
  const isShown = useIsShown();
  // In a project's list, the text may be empty, because some entries there have only a title.
  const isComplete = title.trim() !== "" && (listState !== null || body.trim() !== "");
  const save = async () => {
    onBusy(true);
    let isStored = false;
    try {
      await draft.save(async (changes, began) => {
        const edit = { id, brain, ...textsOf(changes), began: textsOf(began) };
        isStored = (await server.memory.edit.mutate(edit, longCall)).syncState === "ok";
        if (!isStored) showToast("The brain is not connected, so nothing changed.", "error");
        await invalidateBrainViews();
        return isStored;
      });
    } catch (error) {
      showToast(mutationErrorText(error), "error");
      await invalidateBrainViews();
    }
    onBusy(false);
    if (isStored && isShown()) onClose();
  };
  const cancel = async () => {
    if (await confirmAndDiscard(draft)) onClose();
  };
  return (
    <div className="flex flex-col gap-3">
      <Field label="Title">
        <Input
          autoFocus
          value={title}
          disabled={isBusy}
          onChange={(event) => draft.change({ title: event.target.value, place: listState })}
        />
      </Field>
      <Field label={bodyLabel}>
        <Textarea
          rows={bodyRows}
          value={body}
          disabled={isBusy}
          onChange={(event) => draft.change({ body: event.target.value, place: listState })}
        />
      </Field>
      <div className="flex flex-wrap items-center gap-2">
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={isBusy || !isComplete || !draft.isChanged}
          onClick={() => void save()}
        >
          {isBusy ? "Saving…" : "Save"}
        </Button>
        <Button type="button" size="sm" variant="ghost" disabled={isBusy} onClick={() => void cancel()}>
          Cancel
        </Button>
        <UnsavedMark draft={draft} labels={{ body: bodyLabel }} />
      </div>
    </div>
  );
}
