import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, type RpcOutputs, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { rowFocusKeeper } from "../../../shell/row-focus.js";
import { EntryEditor, type EntryPlace, useEntryDraft } from "../log/entry-editor.js";

type Entry = RpcOutputs["brain"]["entries"]["entries"][number];
/** What a change answers. An edit has no `ok`. */
type Answer = { ok?: boolean; syncState?: string } | null | undefined;

interface BrainEntryListProps {
  entries: readonly Entry[];
  /** The client brain that the project is linked to. */
  client: { slug: string; name: string } | null;
  /** This list. */
  place: EntryPlace;
}

export function BrainEntryList({ entries, client, place }: BrainEntryListProps) {
  const [isBusy, setBusy] = useState(false);
  /** True when the brain made the change. */
  const change = async (call: () => Promise<Answer>, button?: HTMLElement): Promise<boolean> => {
    const keepFocus = button && rowFocusKeeper(button);
    setBusy(true);
    let isDone = false;
    try {
      const answer = await call();
      if (answer?.syncState !== undefined && answer.syncState !== "ok")
        showToast("The brain is not connected, so nothing changed.", "error");
      else if (answer?.ok === false) showToast("The brain did not make that change.", "error");
      else isDone = true;
      await Promise.all([pageCache.brain.entries.invalidate(), pageCache.brain.projects.invalidate()]);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    setBusy(false);
    if (keepFocus) requestAnimationFrame(keepFocus);
    return isDone;
  };
  if (entries.length === 0) return <p className="py-6 text-center text-muted">No entries match.</p>;
  return (
    <ul>
      {entries.map((entry) => (
        <BrainEntry
          key={entry.id}
          entry={entry}
          client={client}
          place={place}
          isBusy={isBusy}
          change={change}
        />
      ))}
    </ul>
  );
}

interface BrainEntryProps {
  entry: Entry;
  client: BrainEntryListProps["client"];
  place: EntryPlace;
  isBusy: boolean;
  change: (call: () => Promise<Answer>, button?: HTMLElement) => Promise<boolean>;
}

function BrainEntry({ entry, client, place, isBusy, change }: BrainEntryProps) {
  const { id, title, body, type, pinned, from } = entry;
  // Typed before the tab was changed, it is still there.
  const isEdited = useEntryDraft(id, { title, body }).isChanged;
  const [isEditing, setEditing] = useState(isEdited);
  const isPinned = pinned === 1;
  const archive = async (button: HTMLElement) => {
    const message = `"${title}" leaves the brain's active entries and no session reads it.`;
    const options = { title: "Archive this entry?", confirmLabel: "Archive", danger: true };
    if (await confirmDialog(message, options))
      await change(() => server.memory.archive.mutate({ id }, longCall), button);
  };
  const facts = [
    type,
    entry.created_at !== undefined && new Date(entry.created_at).toLocaleDateString(),
    isPinned && "pinned",
    from === "client" && client?.name,
  ];
  return (
    <li className="flex flex-col gap-1.5 border-t border-hairline py-3 first:border-t-0">
      {isEditing ? (
        <EntryEditor
          id={id}
          stored={{ title, body }}
          place={place}
          bodyLabel="Body"
          isBusy={isBusy}
          onSave={(changes) => change(() => server.memory.edit.mutate({ id, ...changes }, longCall))}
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
                void change(async () => {
                  await (isPinned ? server.brain.unpin : server.brain.pin).mutate({ id }, longCall);
                  return null;
                }, currentTarget)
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
