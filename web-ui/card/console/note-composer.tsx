import { type PointerEvent, useRef, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { followPointer } from "../../shell/follow-pointer.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { forgetSentText, keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { clampComposerHeight, composerHeight } from "./composer-height.js";
import { MAX_NOTE_CHARS, NoteEditor } from "./note-editor.js";

/** From this length on, the composer shows how many characters the note has. */
const COUNTED_CHARS = 19_000;

interface NoteComposerProps {
  slug: string;
  /** The composer's maximum height in pixels. */
  limit: number;
  takesFocus: boolean;
}

export function NoteComposer({ slug, limit, takesFocus }: NoteComposerProps) {
  const textKey = `note ${slug}`;
  const text = useUnsentText(textKey);
  const [dragged, setDragged] = useState<number | null>(null);
  const stored = composerHeight.use();
  const height = Math.min(dragged ?? stored, limit);
  return (
    <div className="relative shrink-0 border-t border-hairline p-2">
      <Grip height={height} limit={limit} onDrag={setDragged} />
      <NoteEditor
        label="New note"
        placeholder="Write a note. Enter posts, Shift+Enter adds a line."
        text={text}
        onChange={(typed) => keepUnsentText(textKey, typed)}
        onSubmit={(typed) => void postNote(slug, textKey, typed)}
        minHeight={height}
        caret={takesFocus ? "end" : undefined}
      />
      {text.length >= COUNTED_CHARS && (
        <p className="digits mt-1 text-right text-label text-faint">
          {`${text.length.toLocaleString()} / ${MAX_NOTE_CHARS.toLocaleString()}`}
        </p>
      )}
    </div>
  );
}

/**
 * Saves a note, even if the drawer is closed in the meantime. If saving fails, the text stays in the field. Text that
 * the user has typed since also stays.
 */
async function postNote(slug: string, textKey: string, text: string): Promise<void> {
  if (!text.trim()) return;
  await runOnceAtATime(textKey, async () => {
    try {
      await server.scratch.notes.add.mutate({ slug, text });
      forgetSentText(textKey, text);
      await pageCache.scratch.notes.list.invalidate({ slug });
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}

interface GripProps {
  height: number;
  limit: number;
  /** Called with the new height while the user drags, and with null when the drag ends. */
  onDrag: (height: number | null) => void;
}

function Grip({ height, limit, onDrag }: GripProps) {
  const last = useRef(height);
  const drag = (event: PointerEvent<HTMLDivElement>) => {
    last.current = height;
    followPointer(
      event,
      (_, down) => {
        last.current = Math.min(limit, clampComposerHeight(height - down));
        onDrag(last.current);
      },
      () => {
        composerHeight.set(last.current);
        onDrag(null);
      },
    );
  };
  return (
    <div
      title="Drag to resize"
      onPointerDown={drag}
      className="absolute inset-x-0 -top-1 z-1 h-2 cursor-row-resize touch-none transition-colors hover:bg-accent/40 active:bg-accent/60"
    />
  );
}
