/*
 * Asks for confirmation and then deletes a blueprint on the server. Afterwards the cached list is
 * marked as outdated, so that the row disappears, and the dialog closes.
 */
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

interface DeleteBlueprintDialogProps {
  id: string;
  /** Undefined if the blueprint no longer exists. */
  name: string | undefined;
  onClose: () => void;
}

export function DeleteBlueprintDialog({ id, name, onClose }: DeleteBlueprintDialogProps) {
  const cache = rpc.useUtils();
  // The busy state of this action disables the Delete button, so a second click can't send the
  // request again.
  const removal = useAction(rpc.blueprint.remove, {
    onDone: () => void cache.blueprint.listAll.invalidate(),
  });
  // A blueprint named Shop gives "Shop" in quotes. Without a name the question still reads well,
  // with "this blueprint".
  const subject = name === undefined ? "this blueprint" : `"${name}"`;
  return (
    <Modal
      open
      size="sm"
      title="Delete blueprint"
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="danger"
            size="sm"
            disabled={removal.isBusy}
            onClick={() => removal.run({ blueprintId: id }, onClose)}
          >
            {removal.isBusy ? "Deleting…" : "Delete"}
          </Button>
        </>
      }
    >
      <p className="text-muted wrap-anywhere">
        {`Delete ${subject} permanently? Anything already synced into its linked folder is left untouched.`}
      </p>
    </Modal>
  );
}
