/*
 * Asks for confirmation and then deletes one custom type of a lab. The request is sent only if
 * storing the lab has succeeded, and it goes through changeLab like other changes to the lab. The
 * dialog closes afterwards in either case.
 */
import { useState } from "react";
import type { CustomNodeType } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";

interface DeleteTypeDialogProps {
  lab: OpenBlueprint;
  customType: CustomNodeType;
  onClose: () => void;
}

export function DeleteTypeDialog({ lab, customType, onClose }: DeleteTypeDialogProps) {
  const [isBusy, setBusy] = useState(false);
  const remove = async () => {
    // Not reset later, because the dialog closes at the end. Until then both buttons are disabled,
    // so a second click can't send the request twice.
    setBusy(true);
    // Save the boards first, because the server only checks the stored ones for nodes of this type.
    if (await lab.store()) {
      const input = { blueprintId: lab.id, customTypeId: customType.id };
      await changeLab(lab, () => server.blueprint.deleteCustomType.mutate(input));
    }
    // Also reached if storing failed and no request was sent.
    onClose();
  };
  return (
    <Modal
      open
      size="sm"
      title="Delete custom type"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" variant="danger" size="sm" disabled={isBusy} onClick={() => void remove()}>
            {isBusy ? "Deleting…" : "Delete"}
          </Button>
        </>
      }
    >
      <p className="text-muted wrap-anywhere">
        {`Delete custom type "${customType.name}"? Placed nodes must be removed first — a type still in use can't be deleted.`}
      </p>
    </Modal>
  );
}
