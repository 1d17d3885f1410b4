import { useEffect, useRef, useState } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { largeAnswer, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { FailedRead } from "../failed-read.js";
import { composerLimit } from "./composer-height.js";
import { NoteComposer } from "./note-composer.js";
import { type EditStart, NoteRow } from "./note-row.js";

export type Note = RpcOutputs["scratch"]["notes"]["list"][number];

const MAX_NOTES = 500;
/** How often the notes are read again, because another window may add some. */
const POLL_MS = 5_000;

interface NotesDrawerProps {
  slug: string;
  /** Whether the user has just opened the drawer, and so wants to write. */
  takesFocus: boolean;
}

/** The user's notes on a project, oldest first. */
export function NotesDrawer({ slug, takesFocus }: NotesDrawerProps) {
  const query = rpc.scratch.notes.list.useQuery({ slug }, { refetchInterval: POLL_MS, trpc: largeAnswer });
  const { data: notes, refetch } = query;
  const failure = useReadFailure(query);
  const [edit, setEdit] = useState<{ note: Note; start: EditStart } | null>(null);

  const frame = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number | null>(null);
  useEffect(() => {
    const drawer = frame.current?.parentElement;
    if (!drawer) return;
    const observer = new ResizeObserver(() => setHeight(drawer.clientHeight));
    observer.observe(drawer);
    return () => observer.disconnect();
  }, []);
  const count = notes?.length ?? 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new note, which is at the end.
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [count]);

  return (
    <div ref={frame} className="flex min-h-0 flex-1 flex-col">
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto">
        <FailedRead text={failure} onTryAgain={refetch} />
        {!notes && !failure && <p className={`p-3 text-muted ${appearLate}`}>Loading…</p>}
        {count === 0 && notes && (
          <p className="px-3 py-6 text-center text-muted">No notes yet. Type below and press Enter.</p>
        )}
        <ul className="flex flex-col p-1.5">
          {withEdited(notes ?? [], edit?.note).map((note) => (
            <NoteRow
              key={note.id}
              slug={slug}
              note={note}
              edit={edit?.note.id === note.id ? edit.start : null}
              onEdit={(start) =>
                // A late response for one note must not close the editor of another.
                setEdit((now) => (start ? { note, start } : now?.note.id === note.id ? null : now))
              }
            />
          ))}
        </ul>
      </div>
      {count >= MAX_NOTES ? (
        <p className="shrink-0 border-t border-hairline p-3 text-muted">
          {`Note limit reached (${MAX_NOTES}). Delete a note to add more.`}
        </p>
      ) : (
        <NoteComposer slug={slug} limit={composerLimit(height)} takesFocus={takesFocus} />
      )}
    </div>
  );
}

/** Keeps a note in the list while the user edits it, even if another window has deleted it. */
function withEdited(notes: readonly Note[], edited: Note | undefined): readonly Note[] {
  if (!edited || notes.some(({ id }) => id === edited.id)) return notes;
  const next = notes.findIndex(({ createdAt }) => createdAt > edited.createdAt);
  return notes.toSpliced(next === -1 ? notes.length : next, 0, edited);
}
