import type { FocusNote, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Input, Textarea } from "../../../kit/input.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { dropUnsentTexts, useTypedText } from "../../../shell/unsent-text.js";
import { keepSession } from "../../session/session-cache.js";
import { noteTitle } from "./note-rules.js";

export interface OpenNoteForm {
  kind: FocusNote["kind"];
  /** Undefined for a new note. */
  note?: FocusNote;
}

/** By session: a note that is being written is there again after a look at another panel. */
const forms = new KeptState<Record<string, OpenNoteForm | undefined>>({});

export function useNoteForm(sessionId: string) {
  const form = useKeptState(forms, (all) => all[sessionId]) ?? null;
  return { form, open: (next: OpenNoteForm) => forms.change({ [sessionId]: next }) };
}

function closeForm(sessionId: string): void {
  dropUnsentTexts(placeOf(sessionId));
  forms.change({ [sessionId]: undefined });
}

const placeOf = (sessionId: string) => `focus ${sessionId} note `;

interface NoteFormProps extends OpenNoteForm {
  sessionId: string;
  /** Gets the checklist that was added. */
  onAdded: (noteId: string) => void;
}

export function NoteForm({ sessionId, kind, note, onAdded }: NoteFormProps) {
  const place = placeOf(sessionId);
  const [title, setTitle] = useTypedText(`${place}title`, note ? noteTitle(note) : "");
  const [text, setText] = useTypedText(`${place}text`, note?.text ?? "");
  const onDone = (saved: FocusSession) => {
    closeForm(sessionId);
    keepSession(saved);
  };
  const add = useAction(rpc.focus.addNote, { onDone });
  const update = useAction(rpc.focus.updateNote, { onDone });
  const isSaving = add.isBusy || update.isBusy;
  const isChecklist = kind === "checklist";
  const save = () => {
    if (title.trim() === "" || isSaving) return;
    if (note) update.run({ sessionId, noteId: note.id, patch: { title, text } });
    else
      add.run({ sessionId, title, text, kind }, ({ notes }) => {
        const added = notes.at(-1);
        if (isChecklist && added) onAdded(added.id);
      });
  };
  const saveLabel = note ? "Save" : isChecklist ? "Add checklist" : "Add note";
  return (
    <form
      className="flex flex-col gap-2 border-b border-hairline p-3"
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
    >
      <Input
        autoFocus
        aria-label="Title"
        placeholder={isChecklist ? "Checklist title" : "Title"}
        value={title}
        onChange={(event) => setTitle(event.target.value)}
        onKeyDown={(event) => {
          // The note's text is still to come.
          if (event.key === "Enter" && !isChecklist) event.preventDefault();
        }}
      />
      {!isChecklist && (
        <Textarea
          rows={5}
          aria-label="Text"
          placeholder="Raw text…"
          value={text}
          onChange={(event) => setText(event.target.value)}
          className="font-mono"
        />
      )}
      <div className="flex justify-end gap-2">
        <Button type="button" variant="ghost" size="sm" onClick={() => closeForm(sessionId)}>
          Cancel
        </Button>
        <Button variant="primary" size="sm" disabled={isSaving || title.trim() === ""}>
          {isSaving ? "Saving…" : saveLabel}
        </Button>
      </div>
    </form>
  );
}
