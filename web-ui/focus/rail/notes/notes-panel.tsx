/*
 * Shows the notes and checklists of a session, newest first, and lets the user add, edit, preview
 * and delete them. The notes come from the `session` prop, and a deletion hands the server's
 * answer to `keepSession` instead of changing a local list. `useNoteForm` decides which form is
 * open, while the expanded checklist and the note that awaits confirmation are state of this
 * component. Text notes open in a hover card, whereas checklists expand in place, one at a time.
 */
import { useState } from "react";
import { type FocusNote, type FocusSession, MAX_NOTES } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { dayText, dayTimeText } from "../../../shell/dates.js";
import { keepSession } from "../../session/session-cache.js";
import { HoverCard, useHoverCard, WrittenText } from "../hover-card.js";
import { RailList, RailRow } from "../rail-row.js";
import { ChecklistItems } from "./checklist-items.js";
import { NoteForm, useNoteForm } from "./note-form.js";
import { newestFirst, noteTitle } from "./note-rules.js";

/**
 * Blocks the buttons that open a form. `useNoteForm` remembers one form for a session, so opening
 * a second would replace the first while the user is still typing in it.
 */
const FORM_IS_OPEN = "Finish the open note first";

interface NotesPanelProps {
  session: FocusSession;
  running: boolean;
  /** Types a text into the agent's terminal. */
  onSend: (text: string) => void;
}

export function NotesPanel({ session, running, onSend }: NotesPanelProps) {
  const { id: sessionId, notes } = session;
  const { form, open } = useNoteForm(session);
  // `takesFocus` comes from the form after a checklist was added. A click on a row leaves it
  // undefined, so expanding a checklist by hand doesn't move the focus into its field.
  const [expanded, setExpanded] = useState<{ id: string; takesFocus?: boolean } | null>(null);
  // The note that the confirmation dialog asks about. Null while no dialog is open.
  const [deleted, setDeleted] = useState<FocusNote | null>(null);
  const card = useHoverCard();
  const remove = useAction(rpc.focus.deleteNote, { onDone: keepSession });
  // Looked up again on each render, so the card shows the current text and goes away once its note
  // is no longer in the session.
  const previewed = notes.find(({ id, kind }) => id === card.openId && kind === "text");
  const isFull = notes.length >= MAX_NOTES;
  // Concerns only the buttons that add a note. Existing notes can still be edited at the limit,
  // and an open form is the reason shown first if both apply.
  const obstacle = isFull ? "Notes capacity reached" : null;
  // The form of a checklist has a title but no text, which is why its edit button speaks of
  // renaming.
  const actionsOf = (note: FocusNote) => {
    const editLabel = note.kind === "checklist" ? "Rename checklist" : "Edit note";
    return (
      <>
        <IconButton
          label={editLabel}
          size="sm"
          obstacle={form ? FORM_IS_OPEN : null}
          onClick={() => open({ kind: note.kind, note })}
        >
          <Icon name="edit" />
        </IconButton>
        <IconButton label="Delete note" size="sm" onClick={() => setDeleted(note)}>
          <Icon name="trash" />
        </IconButton>
      </>
    );
  };
  return (
    <>
      <div className="flex items-center gap-2 border-b border-hairline p-3">
        <span className="digits mr-auto text-label text-muted">
          {notes.length}/{MAX_NOTES}
        </span>
        {(["text", "checklist"] as const).map((kind) => (
          <Button
            key={kind}
            type="button"
            size="sm"
            obstacle={form ? FORM_IS_OPEN : obstacle}
            onClick={() => open({ kind })}
          >
            {kind === "text" ? "New note" : "New checklist"}
          </Button>
        ))}
      </div>
      {form && (
        <NoteForm
          key={form.note?.id ?? form.kind}
          sessionId={sessionId}
          {...form}
          onAdded={(id, takesFocus) => setExpanded({ id, takesFocus })}
        />
      )}
      <RailList empty={notes.length === 0 && !form && "No notes yet."}>
        {newestFirst(notes).map((note) => {
          // If this is true, `expanded` can't be null. TypeScript draws the same conclusion, so
          // `expanded.takesFocus` below needs no check of its own.
          const isOpen = expanded?.id === note.id;
          if (note.kind === "text") {
            return (
              <RailRow key={note.id} main={card.rowProps(note.id)} actions={actionsOf(note)}>
                <span className="block truncate font-medium">{noteTitle(note)}</span>
                <span className="block text-label text-faint">{dayText(note.createdAt)}</span>
              </RailRow>
            );
          }
          // For three items of which one is done, the row reads "1/3 done".
          const done = note.items.filter((item) => item.done).length;
          return (
            <RailRow
              key={note.id}
              main={{ "aria-expanded": isOpen, onClick: () => setExpanded(isOpen ? null : { id: note.id }) }}
              actions={actionsOf(note)}
              below={
                isOpen && (
                  <ChecklistItems
                    session={session}
                    note={note}
                    takesFocus={expanded.takesFocus}
                    running={running}
                    onSend={onSend}
                  />
                )
              }
            >
              <span className="flex items-center gap-2">
                <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="shrink-0 text-muted" />
                <span className="min-w-0">
                  <span className="block truncate font-medium">{noteTitle(note)}</span>
                  <span className="digits block text-label text-faint">
                    {done}/{note.items.length} done
                  </span>
                </span>
              </span>
            </RailRow>
          );
        })}
      </RailList>
      {previewed && (
        <HoverCard
          key={previewed.id}
          rowId={previewed.id}
          isHeld={card.isHeld}
          title={noteTitle(previewed)}
          subtitle={dayTimeText(previewed.createdAt)}
          onClose={() => card.close(previewed.id)}
          {...card.card}
        >
          <WrittenText>{previewed.text}</WrittenText>
        </HoverCard>
      )}
      {deleted && (
        <ConfirmDialog
          title="Delete note?"
          message="This removes the note permanently."
          confirmLabel="Delete"
          onCancel={() => setDeleted(null)}
          onConfirm={() => {
            // The dialog closes without waiting for the server. The row stays until a session
            // without the note arrives through the props.
            remove.run({ sessionId, noteId: deleted.id });
            setDeleted(null);
          }}
        />
      )}
    </>
  );
}
