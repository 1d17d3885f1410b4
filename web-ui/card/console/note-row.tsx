/*
 * Draws one note of the list, either to be read or in an editor. The parent owns that choice: a
 * click or Enter in the reader passes a caret position to `onEdit`, and the editor appears once it
 * comes back as `edit`. The row holds the draft, above both views, so typed text outlives the
 * editor and is marked as not saved beside the reader. Saves and deletes go to the server and then
 * refresh the list.
 */
import {
  type MouseEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { topmostModal } from "../../kit/layer.js";
import { LinkButton } from "../../kit/link-button.js";
import { rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { pageCache } from "../../shell/page-cache.js";
import { copyText } from "./copy-text.js";
import { DayTime } from "./day-time-text.js";
import { NoteEditor, type NoteEditorHandle } from "./note-editor.js";
import { NoteMarkdown } from "./note-markdown.js";
import type { Note } from "./notes-drawer.js";

/** Where the caret is when editing starts: at the point that was clicked, or at the end. */
export type EditStart = { x: number; y: number } | "end";

const DELETE = { title: "Delete note", confirmLabel: "Delete", danger: true };

interface NoteRowProps {
  slug: string;
  note: Note;
  /** Where to put the caret in the editor. Null if the note isn't being edited. */
  edit: EditStart | null;
  /**
   * Null ends the editing. It may come late, after a save or delete, when another note is already
   * being edited, so the parent must check that this note is still the edited one.
   */
  onEdit: (start: EditStart | null) => void;
}

/** Unsaved changes to notes. If the user clicks elsewhere, they find their text again when they return to the note. */
const drafts = new DraftKind<Pick<Note, "text">>("console-note");

const refresh = (_: unknown, { slug }: { slug: string }) => pageCache.scratch.notes.list.invalidate({ slug });

export function NoteRow({ slug, note, edit, onEdit }: NoteRowProps) {
  const { id, text, createdAt, editedAt } = note;
  const remove = useAction(rpc.scratch.notes.delete, { onDone: refresh });
  const askToDelete = async () => {
    if (await confirmDialog("Delete this note?", DELETE)) remove.run({ slug, id });
  };
  // The key holds both project and note, so each note keeps its own draft. `{ text }` is the note
  // as last listed.
  const draft = useDraft(drafts, `${slug}/${id}`, { text });
  const askToDiscard = async () => {
    const question = "Your unsaved changes to this note will be lost.";
    if (!(await confirmDialog(question, { title: "Discard changes", confirmLabel: "Discard", danger: true })))
      return;
    draft.discard();
    // The Discard button disappears with the changes, which would leave the focus nowhere.
    reader.current?.focus({ preventScroll: true });
  };
  const reader = useRef<HTMLDivElement>(null);
  const wasEdited = useRef(false);
  // Runs before the browser paints, when React has already removed the editor. If the editor had
  // the focus, the body has it now. If the user has focused another field, the focus stays there.
  useLayoutEffect(() => {
    // If the focus was in the editor, which no longer exists, move it to the note.
    const isLost = wasEdited.current && document.activeElement === document.body;
    if (isLost) reader.current?.focus({ preventScroll: true });
    // Set after the check, which needs the value from before this change.
    wasEdited.current = edit !== null;
  }, [edit]);
  return (
    <li className="group/note rounded-control px-2 py-1 focus-within:bg-surface-2 hover:bg-surface-2">
      <div className="flex h-6 items-center gap-1.5 text-label text-faint">
        <DayTime iso={createdAt} />
        {editedAt && <span>(edited)</span>}
        {!edit && draft.isChanged && (
          <>
            <span className="text-warn">not saved</span>
            <LinkButton onClick={() => void askToDiscard()}>Discard</LinkButton>
          </>
        )}
        <span className="ml-auto flex opacity-0 group-hover/note:opacity-100 focus-within:opacity-100">
          <IconButton label="Copy note" size="xs" onClick={() => void copyText(text)}>
            <Icon name="copy" className="size-3" />
          </IconButton>
          <IconButton label="Delete note" size="xs" onClick={() => void askToDelete()}>
            <Icon name="trash" className="size-3" />
          </IconButton>
        </span>
      </div>
      {edit ? (
        <EditedNote
          slug={slug}
          id={id}
          draft={draft}
          start={edit}
          onEnd={() => onEdit(null)}
          onDelete={() => remove.run({ slug, id }, () => onEdit(null))}
        />
      ) : (
        <ReadNote ref={reader} text={text} onEdit={onEdit} />
      )}
    </li>
  );
}

interface ReadNoteProps {
  ref: Ref<HTMLDivElement>;
  text: string;
  onEdit: (start: EditStart) => void;
}

function ReadNote({ ref, text, onEdit }: ReadNoteProps) {
  const click = ({ target, clientX, clientY }: MouseEvent) => {
    if (!(target instanceof Element && target.closest("a"))) onEdit({ x: clientX, y: clientY });
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
    <div
      ref={ref}
      role="group"
      aria-label="Note. Enter edits it."
      // biome-ignore lint/a11y/noNoninteractiveTabindex: a button can't hold the note's links.
      tabIndex={0}
      onClick={click}
      onKeyDown={(event) => {
        // Enter on a link inside the note bubbles up to here, but must open the link, so only the
        // note itself reacts.
        if (event.key !== "Enter" || event.target !== event.currentTarget) return;
        // Otherwise the same key press could add a line break to the editor that opens.
        event.preventDefault();
        onEdit("end");
      }}
      className="line-clamp-4 cursor-text text-[0.8125rem] leading-[1.21875rem] whitespace-pre-wrap wrap-anywhere"
    >
      <NoteMarkdown text={text} />
    </div>
  );
}

interface EditedNoteProps {
  slug: string;
  id: string;
  draft: Draft<Pick<Note, "text">>;
  start: EditStart;
  onEnd: () => void;
  onDelete: () => void;
}

function EditedNote({ slug, id, draft, start, onEnd, onDelete }: EditedNoteProps) {
  const { text } = draft.value;
  // A running `save` still sees the values of the render it started in. This ref shows it what has
  // been typed since.
  const latest = useRef(text);
  const [isSaving, setSaving] = useState(false);
  const isShown = useIsShown();
  const frame = useRef<HTMLDivElement>(null);
  const editor = useRef<NoteEditorHandle>(null);
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    frame.current?.scrollIntoView({ block: "nearest" });
  }, []);
  useEffect(() => {
    // Ends the editing on a press outside the row, without saving, since the draft keeps the text.
    // The row's own buttons don't count as outside, and presses are ignored while a dialog is
    // open, such as the question about an empty note.
    const press = ({ target }: PointerEvent) => {
      const row = frame.current?.closest("li");
      if (target instanceof Node && !row?.contains(target) && !topmostModal()) end();
    };
    document.addEventListener("pointerdown", press, true);
    return () => document.removeEventListener("pointerdown", press, true);
  }, []);

  const save = async (typed: string) => {
    setSaving(true);
    try {
      // If the draft leaves `text` out of either object, the typed text takes its place, so the
      // server gets both values.
      await draft.save(async ({ text: sent = typed }, { text: began = typed }) => {
        await server.scratch.notes.update.mutate({ slug, id, text: sent, began });
        // Awaited before the editor closes, because the reader draws the listed text and could
        // show the old one for a moment.
        await refresh(undefined, { slug });
      });
      // If the user has typed more while the note was being saved, keep the editor open.
      if (isShown() && latest.current === typed) onEnd();
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    setSaving(false);
  };
  // Text of blanks alone, such as "  ", counts as empty: the user is asked whether to delete the
  // note, and a refusal returns the focus to the editor. Other text is saved with its blanks. A
  // submit during a save does nothing, but the text stays in the draft.
  const submit = async (typed: string) => {
    if (typed.trim()) {
      if (!isSaving) await save(typed);
    } else if (await confirmDialog("Delete this note?", { ...DELETE, title: "Empty note" })) onDelete();
    else editor.current?.focus();
  };
  return (
    <div ref={frame}>
      <NoteEditor
        ref={editor}
        label="Edit note"
        text={text}
        onChange={(typed) => {
          latest.current = typed;
          draft.change({ text: typed });
        }}
        onSubmit={(typed) => void submit(typed)}
        onCancel={onEnd}
        caret={start}
      />
      {draft.clashes.text !== undefined && (
        <ClashNote
          label="This note"
          stored={draft.clashes.text}
          onKeep={() => draft.insist("text")}
          onGiveUp={() => draft.discard()}
        />
      )}
    </div>
  );
}
