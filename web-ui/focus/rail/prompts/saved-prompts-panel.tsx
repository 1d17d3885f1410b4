/*
 * Lists a session's saved prompts with search, order and a count, and opens the preview, the
 * editor and the delete dialog for them. The prompts themselves come from the session and are not
 * copied into a list here. Local state holds just the search, the order and which prompt a dialog
 * is about. A change goes to the server, the session in the answer goes into the cache, and the
 * list follows from the session that is passed in.
 */
import { useState } from "react";
import {
  type FocusInjection,
  type FocusSession,
  MAX_SAVED_PROMPTS,
} from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { useAction } from "../../../kit/use-action.js";
import { dayTimeText } from "../../../shell/dates.js";
import { keepSession } from "../../session/session-cache.js";
import { useHoverCard } from "../hover-card.js";
import { RailList, RailRow } from "../rail-row.js";
import { filterSavedPrompts, type PromptOrder, promptOrders } from "./filter-prompts.js";
import type { InjectionTarget } from "./inject-prompt.js";
import { SavedPromptEditor } from "./saved-prompt-editor.js";
import { SavedPromptPreview } from "./saved-prompt-preview.js";

interface SavedPromptsPanelProps {
  session: FocusSession;
  running: boolean;
  /**
   * Where the preview sends a prompt. It is worked out by the caller, so it follows the open part
   * of the console.
   */
  activeTarget: InjectionTarget;
}

export function SavedPromptsPanel({ session, running, activeTarget }: SavedPromptsPanelProps) {
  const { id: sessionId, injections } = session;
  const [search, setSearch] = useState("");
  const [order, setOrder] = useState<PromptOrder>("date-desc");
  // Three cases in one value: a prompt is being edited, "new" opens an empty editor, and null
  // means closed. The prompt is the one from the moment of the click, and the editor looks up its
  // current version by id.
  const [edited, setEdited] = useState<FocusInjection | "new" | null>(null);
  // The prompt whose deletion waits for the user's answer. Setting it only opens the dialog, and
  // nothing is deleted before the confirmation.
  const [deleted, setDeleted] = useState<FocusInjection | null>(null);
  const card = useHoverCard();
  // The answer to a deletion is the session, which replaces the cached one. No separate step takes
  // the prompt out of the list.
  const remove = useAction(rpc.focus.deleteInjection, { onDone: keepSession });
  // Worked out on each render, so that the rows can't lag behind the session, the search or the
  // order.
  const prompts = filterSavedPrompts(injections, search, order);
  // Searched in all prompts, not in the filtered ones, so an open preview doesn't vanish because a
  // new search hides its row. Once the prompt itself is gone, for example after "Inject + Delete",
  // nothing is found and the card isn't rendered.
  const previewed = injections.find(({ id }) => id === card.openId);
  // Counts all prompts, whatever the search shows, and also holds if the session has more than the
  // limit. It puts an obstacle on the "New" button, while editing and deleting stay possible.
  const isFull = injections.length >= MAX_SAVED_PROMPTS;
  // Trimmed in the same way as in the filter: a search of spaces hides nothing, so an empty list
  // then means that there are no prompts at all.
  const empty = search.trim() ? "No saved prompts match." : "No saved prompts yet.";
  return (
    <>
      <div className="flex flex-col gap-2 border-b border-hairline p-3">
        <div className="flex items-center gap-2">
          <span className="min-w-0 flex-1">
            <SearchInput
              value={search}
              onChange={setSearch}
              placeholder="Search saved prompts…"
              aria-label="Search saved prompts"
            />
          </span>
          <Button
            type="button"
            size="sm"
            data-tour="injectory-new"
            obstacle={isFull ? "Saved Prompts is full" : null}
            onClick={() => setEdited("new")}
          >
            New
          </Button>
        </div>
        <div className="flex items-center gap-2">
          <span className="w-40">
            <Select
              aria-label="Order"
              value={order}
              onChange={({ target }) =>
                setOrder(promptOrders.find(({ value }) => value === target.value)?.value ?? "date-desc")
              }
            >
              {optionsOf(promptOrders)}
            </Select>
          </span>
          <span className="digits ml-auto text-label text-muted">
            {injections.length}/{MAX_SAVED_PROMPTS}
          </span>
        </div>
      </div>
      <RailList empty={prompts.length === 0 && empty}>
        {prompts.map((prompt) => (
          <RailRow
            key={prompt.id}
            main={card.rowProps(prompt.id)}
            actions={
              <>
                <IconButton label="Edit prompt" size="sm" onClick={() => setEdited(prompt)}>
                  <Icon name="edit" />
                </IconButton>
                <IconButton label="Delete prompt" size="sm" onClick={() => setDeleted(prompt)}>
                  <Icon name="trash" />
                </IconButton>
              </>
            }
          >
            <span className="block truncate font-medium">{prompt.name}</span>
            {prompt.description && <span className="block truncate text-muted">{prompt.description}</span>}
            <span className="block text-label text-faint">{dayTimeText(prompt.createdAt)}</span>
          </RailRow>
        ))}
      </RailList>
      {previewed && (
        <SavedPromptPreview
          key={previewed.id}
          session={session}
          injection={previewed}
          target={activeTarget}
          running={running}
          isHeld={card.isHeld}
          onClose={() => card.close(previewed.id)}
          {...card.card}
        />
      )}
      {edited && (
        <SavedPromptEditor
          session={session}
          editing={edited === "new" ? undefined : edited}
          onClose={() => setEdited(null)}
        />
      )}
      {deleted && (
        <ConfirmDialog
          title="Delete saved prompt?"
          message="This removes the saved prompt permanently."
          confirmLabel="Delete"
          onCancel={() => setDeleted(null)}
          onConfirm={() => {
            remove.run({ sessionId, injectionId: deleted.id });
            // Closes the dialog at once, without waiting for the server. The row stays until the
            // answer with the updated session has arrived.
            setDeleted(null);
          }}
        />
      )}
    </>
  );
}
