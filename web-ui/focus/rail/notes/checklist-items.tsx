/*
 * Draws the items of one checklist note, with a field below them for adding another. Each item is
 * a row with a tick box and buttons or, while it is edited, a text field backed by a stored draft.
 * Changes go to the server, and what comes back is handed to `keepSession`, so the rows follow the
 * `note` prop and hold no copy of an item's state. Text that hasn't been sent lives outside the
 * components: edits in `itemDrafts`, a new item in the unsent-text store.
 */
import { useState } from "react";
import {
  type FocusChecklistItem,
  type FocusNote,
  type FocusSession,
  MAX_CHECKLIST_ITEMS,
} from "../../../../common/records/focus-session.js";
import { classNames } from "../../../kit/class-names.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { onePress } from "../../../kit/one-press.js";
import { rpc, server } from "../../../kit/rpc.js";
import { TickBox } from "../../../kit/tick-box.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { keepUnsentText, unsentText, useUnsentText } from "../../../shell/unsent-text.js";
import { keepSession } from "../../session/session-cache.js";
import { itemDrafts } from "./note-drafts.js";
import { orderedItems } from "./note-rules.js";

interface ChecklistItemsProps {
  session: FocusSession;
  note: FocusNote;
  /** Whether the user has just created the checklist, and types its items next. */
  takesFocus: boolean | undefined;
  running: boolean;
  onSend?: (text: string) => void;
}

export function ChecklistItems({ session, note, takesFocus, running, onSend }: ChecklistItemsProps) {
  // Both conditions must hold before an item can be sent. Otherwise the rows get no handler, and a
  // row without one draws no send button.
  const canSend = running && session.runtime === "claude";
  return (
    <div className="flex flex-col pb-2 pl-5">
      <ul>
        {orderedItems(note.items).map((item) => (
          <ChecklistItem
            key={item.id}
            itemRef={{ sessionId: session.id, noteId: note.id, itemId: item.id }}
            item={item}
            onSend={canSend ? onSend : undefined}
          />
        ))}
      </ul>
      <AddItem sessionId={session.id} note={note} takesFocus={takesFocus} />
    </div>
  );
}

interface ChecklistItemProps {
  /**
   * Spread into the inputs of the server calls as it is, so the three keys must keep the names
   * that those calls expect.
   */
  itemRef: { sessionId: string; noteId: string; itemId: string };
  item: FocusChecklistItem;
  onSend: ((text: string) => void) | undefined;
}

function ChecklistItem({ itemRef, item, onSend }: ChecklistItemProps) {
  // `hasNoteDraft` finds the drafts of a session by the prefix of session ID and space. If the
  // order or the space changed here, it would miss unsaved items.
  const draftName = `${itemRef.sessionId} ${item.id}`;
  // If there is unsaved text, the field opens by itself.
  const [isEdited, setEdited] = useState(() => itemDrafts.entryOf(draftName).isUnsaved);
  const update = useAction(rpc.focus.updateChecklistItem, { onDone: keepSession });
  const remove = useAction(rpc.focus.deleteChecklistItem, { onDone: keepSession });
  const { text, done } = item;
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render.
  if (isEdited) {
    return <ItemField itemRef={itemRef} text={text} draftName={draftName} onClose={() => setEdited(false)} />;
  }
  return (
    <li className="group flex items-start gap-1 pr-1.5">
      <label className="flex min-w-0 flex-1 cursor-pointer items-start gap-2 py-1">
        <TickBox
          checked={done}
          onChange={() => update.run({ ...itemRef, patch: { done: !done } })}
          className="mt-1"
        />
        <span className={classNames("min-w-0 wrap-anywhere", done && "text-faint line-through")}>{text}</span>
      </label>
      <span className="flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
        {onSend && (
          <IconButton label="Send item to Claude" size="sm" onClick={() => onSend(text)}>
            <Icon name="send" />
          </IconButton>
        )}
        <IconButton label="Edit item" size="sm" onClick={() => setEdited(true)}>
          <Icon name="edit" />
        </IconButton>
        <IconButton label="Delete item" size="sm" onClick={onePress(() => remove.run(itemRef))}>
          <Icon name="trash" />
        </IconButton>
      </span>
    </li>
  );
}

interface ItemFieldProps extends Pick<ChecklistItemProps, "itemRef"> {
  text: string;
  draftName: string;
  onClose: () => void;
}

function ItemField({ itemRef, text, draftName, onClose }: ItemFieldProps) {
  const draft = useDraft(itemDrafts, draftName, { text });
  const isShown = useIsShown();
  const typed = draft.value.text.trim();
  // Sends the edit, then closes the field. An unchanged draft closes at once without a call to the
  // server. If the call fails, the error appears as a toast and the field stays open, so that the
  // user can try again.
  const save = async () => {
    if (!draft.isChanged) return onClose();
    try {
      await draft.save(async (patch, began) => {
        // The text is trimmed here, not while the user types, so that spaces can be typed between
        // words. If the patch has no text, the trimmed text of this render is sent instead.
        const input = { ...itemRef, patch: { text: patch.text?.trim() ?? typed }, began };
        keepSession(await server.focus.updateChecklistItem.mutate(input));
      });
      // If the user has typed more in the meantime, the field stays open.
      if (isShown() && !itemDrafts.entryOf(draftName).isTyped) onClose();
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  };
  return (
    <li className="flex flex-col gap-1 py-0.5 pr-2">
      <Input
        autoFocus
        aria-label="Item"
        value={draft.value.text}
        onChange={(event) => draft.change({ text: event.target.value })}
        onKeyDown={(event) => {
          // During composition with an input method, Enter and Escape belong to that method and
          // must neither save nor close the field.
          if (event.nativeEvent.isComposing) return;
          if (event.key === "Escape") {
            event.preventDefault();
            // Keeps the key from the handlers of surrounding elements, so that Escape closes just
            // this field.
            event.stopPropagation();
            onClose();
          }
          // Enter does nothing while the field is blank, so an item can't be saved without text.
          if (event.key === "Enter" && typed) void save();
        }}
      />
      <span className="flex flex-wrap items-center gap-2">
        <UnsavedMark draft={draft} labels={{ text: "Item" }} />
      </span>
    </li>
  );
}

interface AddItemProps extends Pick<ChecklistItemsProps, "note" | "takesFocus"> {
  sessionId: string;
}

/**
 * The typed text is kept under a key made of session and note, not in component state, because
 * collapsing the checklist unmounts this field.
 */
function AddItem({ sessionId, note, takesFocus }: AddItemProps) {
  const noteId = note.id;
  const textKey = `focus ${sessionId} item ${noteId}`;
  const text = useUnsentText(textKey);
  const add = useAction(rpc.focus.addChecklistItem, {
    onDone: keepSession,
    // `refused` is the text from the input of `add.run`, so it comes back trimmed.
    onFailed: (error, { text: refused }) => {
      showToast(errorSentence(error), "error");
      // Put the refused text back, unless the user has typed something else in the meantime.
      if (!unsentText(textKey)) keepUnsentText(textKey, refused);
    },
  });
  // A list that is already above the limit counts as full too.
  const isFull = note.items.length >= MAX_CHECKLIST_ITEMS;
  // Empties the field before the server has answered, so that the next item can be typed at once.
  // Blank text and a full list send nothing and leave the field as it is.
  const send = () => {
    const item = text.trim();
    if (!item || isFull) return;
    keepUnsentText(textKey, "");
    add.run({ sessionId, noteId, text: item });
  };
  return (
    <Input
      autoFocus={takesFocus}
      aria-label="New item"
      placeholder={isFull ? "Checklist is full" : "Add item…"}
      disabled={isFull}
      value={text}
      onChange={(event) => keepUnsentText(textKey, event.target.value)}
      onKeyDown={(event) => {
        if (event.key === "Enter" && !event.nativeEvent.isComposing) send();
      }}
      className="mt-1 mr-2 w-auto!"
    />
  );
}
