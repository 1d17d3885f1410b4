/*
 * Lists a session's bookmarks, and lets the user open, copy, send, annotate or remove them. The
 * server knows where a bookmarked line is now, so the panel asks for current line numbers and uses
 * them for order, links and copied text. Changes go to the server, and the session it returns is
 * handed to `keepSession`, while the list itself is drawn from the `session` prop. A note being
 * typed is kept under a key that the row and its note field share, so it outlives the closed
 * field.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusBookmark, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { onePress } from "../../../kit/one-press.js";
import { rpc } from "../../../kit/rpc.js";
import { useAction } from "../../../kit/use-action.js";
import { writeToClipboard } from "../../../shell/terminal/copied-text.js";
import { dropUnsentTexts, hasUnsentText, unsentText, useTypedText } from "../../../shell/unsent-text.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { FileIcon } from "../../explorer/file-icon.js";
import { fileNameOf } from "../../model/tab-keys.js";
import { keepSession } from "../../session/session-cache.js";
import { RailList, RailRow } from "../rail-row.js";
import { toggleBookmarkAtCursor } from "./toggle-bookmark.js";

interface BookmarksPanelProps {
  session: FocusSession;
  running: boolean;
  editor: EditorAccess;
  onSend: (text: string) => void;
}

export function BookmarksPanel({ session, running, editor, onSend }: BookmarksPanelProps) {
  // Without bookmarks or a working directory there is nothing to look up, so `skipToken` holds the
  // query back and the saved line numbers are used.
  const canMove = session.bookmarks.length > 0 && session.workingProjectDir !== "";
  const { data: lines } = rpc.focus.bookmarkLines.useQuery(canMove ? { sessionId: session.id } : skipToken, {
    refetchOnWindowFocus: true,
  });
  // The saved line stands in until the server has answered, or if it has no entry for a bookmark:
  // saved at 10 and found at 14, it shows 14. Sorting comes after this so that it uses current
  // lines. `map` builds a new array, so `sort` doesn't reorder the session's own.
  const bookmarks = session.bookmarks
    .map((bookmark) => ({ ...bookmark, line: lines?.[bookmark.id] ?? bookmark.line }))
    .sort((a, b) => a.path.localeCompare(b.path) || a.line - b.line);
  return (
    <>
      <div className="flex items-center gap-2 border-b border-hairline p-3">
        <span className="mr-auto text-label text-muted">F11 marks the cursor line</span>
        <Button type="button" size="sm" onClick={() => void toggleBookmarkAtCursor(session.id, editor)}>
          Bookmark this line
        </Button>
      </div>
      <RailList empty={bookmarks.length === 0 && "No bookmarks yet."}>
        {bookmarks.map((bookmark) => (
          <Bookmark
            key={bookmark.id}
            sessionId={session.id}
            bookmark={bookmark}
            onOpen={() => editor.openAt(bookmark.path, bookmark.line)}
            onSend={running && session.runtime === "claude" ? onSend : null}
          />
        ))}
      </RailList>
    </>
  );
}

interface BookmarkProps {
  sessionId: string;
  /** `line` is where the bookmarked text is now, because edits above it may have moved it. */
  bookmark: FocusBookmark;
  onOpen: () => void;
  /**
   * Null hides the send button. The panel passes null unless the session is running and its
   * runtime is "claude".
   */
  onSend: ((text: string) => void) | null;
}

function Bookmark({ sessionId, bookmark, onOpen, onSend }: BookmarkProps) {
  const { id: bookmarkId, path, line, text, note } = bookmark;
  // `NoteField` gets the same key. If the two differed, the row couldn't tell that a note has
  // unsaved text.
  const textKey = `focus ${sessionId} bookmark ${bookmarkId}`;
  /**
   * Whether the user has opened the note. Null if they have neither opened nor closed it: it is then open if it has
   * unsaved text.
   */
  const [chosenOpen, setEdited] = useState<boolean | null>(null);
  // This needs `??` and not `||`: false means that the user closed the note, and it must stay
  // closed even with unsaved text.
  const isEdited = chosenOpen ?? hasUnsentText(textKey);
  const remove = useAction(rpc.focus.deleteBookmark, {
    onDone: (saved) => {
      // A half-typed note has no use once its bookmark is deleted. If the deletion fails, the text
      // is still there.
      dropUnsentTexts(textKey);
      keepSession(saved);
    },
  });
  // Copied and sent in this form, for example `src/a.ts:12 (check this)`, or just `src/a.ts:12`
  // without a note.
  const reference = `${path}:${line}${note ? ` (${note})` : ""}`;
  return (
    <RailRow
      main={{ title: `Go to ${path}:${line}`, onClick: onOpen }}
      actions={
        <>
          <IconButton label="Copy path:line" size="sm" onClick={() => writeToClipboard(reference)}>
            <Icon name="copy" />
          </IconButton>
          {onSend && (
            <IconButton label="Send path:line to Claude" size="sm" onClick={() => onSend(reference)}>
              <Icon name="send" />
            </IconButton>
          )}
          <IconButton label="Note" size="sm" onClick={() => setEdited(true)}>
            <Icon name="edit" />
          </IconButton>
          <IconButton
            label="Remove"
            size="sm"
            onClick={onePress(() => remove.run({ sessionId, bookmarkId }))}
          >
            <Icon name="trash" />
          </IconButton>
        </>
      }
      below={
        isEdited && (
          <NoteField
            sessionId={sessionId}
            bookmark={bookmark}
            textKey={textKey}
            hasFocus={chosenOpen === true}
            onClose={() => setEdited(false)}
          />
        )
      }
    >
      <span className="flex items-center gap-1.5">
        <FileIcon name={fileNameOf(path)} />
        <span className="truncate">
          {fileNameOf(path)}
          <span className="text-muted">:{line}</span>
        </span>
      </span>
      {text && <span className="block truncate font-mono text-label text-muted">{text}</span>}
      {note && !isEdited && <span className="block truncate text-label">{note}</span>}
    </RailRow>
  );
}

interface NoteFieldProps {
  sessionId: string;
  bookmark: FocusBookmark;
  /** The name under which the typed text is kept until it is saved. */
  textKey: string;
  /**
   * True only if the user pressed the note button. A field that is open merely because of unsaved
   * text must not take the focus when the panel appears.
   */
  hasFocus: boolean;
  onClose: () => void;
}

function NoteField({ sessionId, bookmark, textKey, hasFocus, onClose }: NoteFieldProps) {
  const [text, type] = useTypedText(textKey, bookmark.note);
  const update = useAction(rpc.focus.updateBookmark, {
    onDone: (saved, { note }) => {
      keepSession(saved);
      // If the user has typed more in the meantime, the text stays.
      if (unsentText(textKey).trim() === note) dropUnsentTexts(textKey);
    },
  });
  return (
    <Input
      autoFocus={hasFocus}
      aria-label="Bookmark note"
      maxLength={2_000}
      value={text}
      onChange={(event) => type(event.target.value)}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it and must neither save
        // nor close the note.
        if (event.nativeEvent.isComposing) return;
        if (event.key === "Escape") {
          event.preventDefault();
          // Stops the key here, so that handlers further up don't also react to it. The typed text
          // isn't dropped.
          event.stopPropagation();
          onClose();
        }
        if (event.key !== "Enter") return;
        // The note is saved trimmed, which is why `onDone` compares the trimmed text with it. An
        // emptied field saves an empty note.
        update.run({ sessionId, bookmarkId: bookmark.id, note: text.trim() }, () => {
          // Text typed during the save is still unsent, so the field then stays open.
          if (!hasUnsentText(textKey)) onClose();
        });
      }}
      className="mx-3 mb-2 w-[calc(100%-1.5rem)]!"
    />
  );
}
