/*
 * Lists entries of a project's brain and lets the user edit, pin, archive or move them.
 * `BrainEntryList` holds one busy flag for all rows, so a request from one row disables the
 * buttons of the others. Pin, archive and move go through its `change`, which reports problems,
 * reloads the data and restores the focus. Editing is left to `EntryEditor`, which sets the same
 * flag through `onBusy`. Rows aren't changed locally, so a result becomes visible with the reload.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcOutputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { dayText } from "../../../shell/dates.js";
import { pageCache } from "../../../shell/page-cache.js";
import { rowFocusKeeper } from "../../../shell/row-focus.js";
import { EntryEditor, type EntryListState, useEntryDraft } from "../log/entry-editor.js";

type Entry = RpcOutputs["brain"]["entries"]["entries"][number];
/**
 * What `change` needs from each answer. A missing `syncState` counts as "ok".
 */
type Answer = { ok: boolean; syncState?: string };

interface BrainEntryListProps {
  entries: readonly Entry[];
  /** The client brain that the project is linked to. */
  client: { slug: string; name: string } | null;
  /**
   * This list's project, filters and page. They are stored with an unsaved edit, so that the same list can be opened
   * again.
   */
  listState: EntryListState;
}

export function BrainEntryList({ entries, client, listState }: BrainEntryListProps) {
  const [isBusy, setBusy] = useState(false);
  // Takes a function and not a running request, so that the busy flag is set before anything is
  // sent. Failures end in a toast, so callers needn't catch them.
  const change = async (call: () => Promise<Answer>, button: HTMLElement) => {
    // Called before the request, while the button's row is still in the list. After an archive or
    // a move, the reload can remove that row.
    const keepFocus = rowFocusKeeper(button);
    setBusy(true);
    try {
      // An answer without an exception can still mean that nothing changed. The connection is
      // checked first, because it is the more exact reason: if both checks fail, only that message
      // is shown.
      const { ok, syncState = "ok" } = await call();
      if (syncState !== "ok") showToast("The brain is not connected, so nothing changed.", "error");
      else if (!ok) showToast("The brain did not make that change.", "error");
      // The projects are reloaded too, because their table shows how many active entries each one
      // has.
      await Promise.all([pageCache.brain.entries.invalidate(), pageCache.brain.projects.invalidate()]);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    setBusy(false);
    // Waits for the next frame, so that React can enable the buttons first. A disabled button
    // can't take the focus.
    requestAnimationFrame(keepFocus);
  };
  if (entries.length === 0) return <p className="py-6 text-center text-muted">No entries match.</p>;
  return (
    <ul>
      {entries.map((entry) => (
        <BrainEntry
          key={entry.id}
          entry={entry}
          client={client}
          listState={listState}
          isBusy={isBusy}
          onBusy={setBusy}
          change={change}
        />
      ))}
    </ul>
  );
}

interface BrainEntryProps {
  entry: Entry;
  client: BrainEntryListProps["client"];
  listState: EntryListState;
  isBusy: boolean;
  onBusy: (isBusy: boolean) => void;
  change: (call: () => Promise<Answer>, button: HTMLElement) => Promise<void>;
}

/**
 * An entry comes from the project or from its linked client. For a client's entry, the editor gets
 * the client's slug as its brain, and there is no Move button, because the entry is already there.
 */
function BrainEntry({ entry, client, listState, isBusy, onBusy, change }: BrainEntryProps) {
  const { id, title, body, type, pinned, from } = entry;
  // If the user left an unsaved edit by opening another tab, show the editor again.
  const isEdited = useEntryDraft(id, { title, body }).isChanged;
  // The draft counts only when the row first appears. After that, the Edit button and the editor's
  // `onClose` decide.
  const [isEditing, setEditing] = useState(isEdited);
  const isPinned = pinned === 1;
  // Gets the button as an argument, because the event's `currentTarget` is no longer set once the
  // dialog has been awaited. If the user cancels, nothing is sent and the list doesn't become
  // busy.
  const archive = async (button: HTMLElement) => {
    const message = `"${title}" leaves the brain's active entries and no session reads it.`;
    const options = { title: "Archive this entry?", confirmLabel: "Archive", danger: true };
    if (await confirmDialog(message, options))
      await change(() => server.memory.archive.mutate({ id }, longCall), button);
  };
  // Parts that don't apply are false or undefined and are dropped before joining. A pinned project
  // entry of type "note" without a date reads "note · pinned".
  const facts = [
    type,
    entry.created_at !== undefined && dayText(entry.created_at),
    isPinned && "pinned",
    from === "client" && client?.name,
  ];
  return (
    <li className="flex flex-col gap-1.5 border-t border-hairline py-3 first:border-t-0">
      {isEditing ? (
        <EntryEditor
          id={id}
          stored={{ title, body }}
          place={listState}
          brain={from === "client" && client ? client.slug : listState.project}
          bodyLabel="Body"
          isBusy={isBusy}
          onBusy={onBusy}
          onClose={() => setEditing(false)}
        />
      ) : (
        <>
          <p className="font-medium wrap-anywhere">{title}</p>
          <p className="text-label text-muted">{facts.filter(Boolean).join(" · ")}</p>
          <div className="-ml-2.5 flex flex-wrap">
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isBusy}
              onClick={() => setEditing(true)}
            >
              Edit
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isBusy}
              onClick={({ currentTarget }) =>
                void change(
                  () => (isPinned ? server.brain.unpin : server.brain.pin).mutate({ id }, longCall),
                  currentTarget,
                )
              }
            >
              {isPinned ? "Unpin" : "Pin"}
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={isBusy}
              title="A later load can add this again. An admin can remove it for good."
              onClick={({ currentTarget }) => void archive(currentTarget)}
            >
              Archive
            </Button>
            {client && from === "project" && (
              <Button
                type="button"
                variant="ghost"
                size="sm"
                disabled={isBusy}
                onClick={({ currentTarget }) =>
                  void change(
                    () => server.memory.move.mutate({ id, to: client.slug }, longCall),
                    currentTarget,
                  )
                }
              >
                Move to {client.name}
              </Button>
            )}
          </div>
        </>
      )}
    </li>
  );
}
