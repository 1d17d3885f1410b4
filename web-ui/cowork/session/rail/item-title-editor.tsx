import { useRef, useState } from "react";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Icon } from "../../../kit/icon.js";
import { returnFocus } from "../../../kit/layer.js";
import { rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { type CoworkItem, refreshCowork } from "../../../shell/cowork/cowork-items.js";
import { RenameField } from "../../../shell/rename-field.js";

export function ItemTitleEditor({ item }: { item: CoworkItem }) {
  const [isEditing, setEditing] = useState(false);
  /** Shows until the list has it. */
  const [wanted, setWanted] = useState<string | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const rename = useAction(rpc.coworker.renameItem, {
    onDone: refreshCowork,
    onFailed: (error) => {
      setWanted(null);
      showToast(errorSentence(error, "Rename failed"), "error");
    },
  });
  const title = wanted ?? item.title;
  if (isEditing) {
    return (
      <RenameField
        label="Title"
        title={title}
        onRename={(typed) => {
          setWanted(typed);
          rename.run({ id: item.id, title: typed }, () => setWanted(null));
        }}
        onClose={(isByKey) => {
          setEditing(false);
          // Once the button is back.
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
      disabled={rename.isBusy}
      onClick={() => setEditing(true)}
      className="-mx-1.5 flex items-start gap-2 rounded-control px-1.5 py-1 text-left font-semibold transition-colors hover:bg-surface-2"
    >
      <span className="min-w-0 flex-1 wrap-anywhere">{title}</span>
      <Icon name="edit" className="mt-0.5 size-3.5 text-faint" />
    </button>
  );
}
