import { useRef, useState } from "react";
import type { FocusNote, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { isFocusFree } from "../../../kit/focus-free.js";
import { confirmAndDiscard } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { keepSession } from "../../session/session-cache.js";
import { noteDrafts } from "./note-drafts.js";
import { noteTitle } from "./note-rules.js";

export interface OpenNoteForm {
  kind: FocusNote["kind"];
  /** The note that is being edited. Undefined for a new one. */
  note?: FocusNote;
}

const draftName = (sessionId: string, { kind, note }: OpenNoteForm) =>
  `${sessionId} ${note?.id ?? `new ${kind}`}`;

/** The open forms by session, so that a form is still open after the user has viewed another panel. */
const forms = new KeptState<Record<string, Pick<FocusNote, "kind" | "id"> | undefined>>({});

export function useNoteForm({ id: sessionId, notes }: FocusSession) {
  const opened = useKeptState(forms, (all) => all[sessionId]);
  const all: OpenNoteForm[] = [
    { kind: "text" },
    { kind: "checklist" },
    ...notes.map((note) => ({ kind: note.kind, note })),
  ];
  const form =
    all.find(({ kind, note }) => opened?.kind === kind && opened.id === (note?.id ?? "")) ??
    // After a reload, a form with unsaved text opens by itself.
    all.find((each) => noteDrafts.entryOf(draftName(sessionId, each)).isUnsaved) ??
    null;
  const open = ({ kind, note }: OpenNoteForm) => forms.change({ [sessionId]: { kind, id: note?.id ?? "" } });
  return { form, open };
}

interface NoteFormProps extends OpenNoteForm {
  sessionId: string;
  /**
   * Called after a checklist was added, so that the user can type its items. `isHere` is false if the focus has moved
   * elsewhere in the meantime.
   */
  onAdded: (noteId: string, isHere: boolean) => void;
}

export function NoteForm({ sessionId, kind, note, onAdded }: NoteFormProps) {
  const stored = { title: note ? noteTitle(note) : "", text: note?.text ?? "" };
  const draft = useDraft(noteDrafts, draftName(sessionId, { kind, note }), stored);
  const [isSaving, setSaving] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  const { title, text } = draft.value;
  const isChecklist = kind === "checklist";
  const close = () => forms.change({ [sessionId]: undefined });

  const save = async () => {
    if (title.trim() === "" || isSaving) return;
    setSaving(true);
    try {
      await draft.save(async (patch, began) => {
        if (!note) {
          const saved = await server.focus.addNote.mutate({ sessionId, title, text, kind });
          keepSession(saved);
          const added = saved.notes.at(-1);
          const isHere = isFocusFree() || !!form.current?.contains(document.activeElement);
          if (isChecklist && added) onAdded(added.id, isHere);
        } else if (draft.isChanged) {
          // An old note may have no title, and the form shows its first line instead. Send the stored title, because
          // the server compares `began` with the stored note.
          const before = note.title.trim() || !("title" in began) ? began : { ...began, title: note.title };
          const input = { sessionId, noteId: note.id, patch, began: before };
          keepSession(await server.focus.updateNote.mutate(input));
        }
      });
      close();
    } catch (error) {
      showToast(errorSentence(error), "error");
    } finally {
      setSaving(false);
    }
  };
  const cancel = async () => {
    if (await confirmAndDiscard(draft)) close();
  };
  const saveLabel = note ? "Save" : isChecklist ? "Add checklist" : "Add note";
  return (
    <form
      ref={form}
      className="flex flex-col gap-2 border-b border-hairline p-3"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <Input
        autoFocus
        aria-label="Title"
        placeholder={isChecklist ? "Checklist title" : "Title"}
        value={title}
        readOnly={isSaving}
        onChange={(event) => draft.change({ title: event.target.value })}
        onKeyDown={(event) => {
          // Enter must not save the note yet, because the user still has to type its text.
          if (event.key === "Enter" && !isChecklist) event.preventDefault();
        }}
      />
      {!isChecklist && (
        <Textarea
          rows={5}
          aria-label="Text"
          placeholder="Raw text…"
          value={text}
          readOnly={isSaving}
          onChange={(event) => draft.change({ text: event.target.value })}
          className="font-mono"
        />
      )}
      <div className="flex flex-wrap items-center justify-end gap-2">
        {note && <UnsavedMark draft={draft} />}
        <Button type="button" variant="ghost" size="sm" disabled={isSaving} onClick={() => void cancel()}>
          Cancel
        </Button>
        <Button variant="primary" size="sm" disabled={isSaving || title.trim() === ""}>
          {isSaving ? "Saving…" : saveLabel}
        </Button>
      </div>
    </form>
  );
}
