/*
 * Shows an item's title as a button that turns into a text field when clicked. A new title is
 * displayed at once from local state while the server call runs, and afterwards the title comes
 * from the item again.
 */
import { useRef, useState } from "react";
import { MAX_ITEM_TITLE } from "../../../../common/field-limits.js";
import { Icon } from "../../../kit/icon.js";
import { returnFocus } from "../../../kit/layer.js";
import { server } from "../../../kit/rpc.js";
import type { CoworkItem } from "../../../shell/cowork/cowork-items.js";
import { RenameField } from "../../../shell/rename-field.js";
import { changeCowork } from "../../recent-work/cowork-changes.js";

export function ItemTitleEditor({ item }: { item: CoworkItem }) {
  const [isEditing, setEditing] = useState(false);
  /** The title that the user has just typed. Shown until the list of items contains it. */
  const [wanted, setWanted] = useState<string | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  // Clears `wanted` whether or not the change worked, so after a failure the old title is back.
  // The result is returned to the field. The button is disabled as long as `wanted` is set, which
  // prevents a second rename in the meantime.
  const rename = async (typed: string) => {
    setWanted(typed);
    const request = { id: item.id, title: typed };
    const isDone = await changeCowork(() => server.coworker.renameItem.mutate(request), "Rename failed");
    setWanted(null);
    return isDone;
  };
  const title = wanted ?? item.title;
  if (isEditing) {
    return (
      <RenameField
        label="Title"
        title={title}
        maxLength={MAX_ITEM_TITLE}
        onRename={rename}
        onClose={(isByKey) => {
          // The button isn't in the page while the field is shown, so focus can only go back to it
          // after this change. It only goes back if the field was closed by key.
          setEditing(false);
          // Wait until the button has been rendered again.
          if (isByKey) requestAnimationFrame(() => returnFocus(button));
        }}
      />
    );
  }
  return (
    <button
      ref={button}
      type="button"
      title="Rename"
      disabled={wanted !== null}
      onClick={() => setEditing(true)}
      className="-mx-1.5 flex items-start gap-2 rounded-control px-1.5 py-1 text-left font-semibold transition-colors hover:bg-surface-2"
    >
      <span className="min-w-0 flex-1 wrap-anywhere">{title}</span>
      <Icon name="edit" className="mt-0.5 size-3.5 text-faint" />
    </button>
  );
}
